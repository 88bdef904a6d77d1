/*
 * Works out what the panel of an application says and which actions it allows. The texts are
 * merged from the common ones, those of the panel and the notices; a row per application names the
 * keys it shows, some of them only in a certain status. applicationPanel looks up the row,
 * resolves its keys to texts in the chosen language and derives the flags from the status. It
 * keeps no state, so the same status and language give the same panel.
 */
import type { ApplicationRuntimeId, ApplicationRuntimeStatus } from '../../../../shared/applicationRuntime.ts';
import type { Language } from '../../../../shared/values.ts';
import { formatEventTime } from '../management/eventTime.ts';
import { panelNotices } from './panelNotices.ts';
import { commonTexts, panelTexts } from './panelTexts.ts';

/** Texts that only some applications have. */
type OwnText =
  | 'bashBoundary'
  | 'boundary'
  | 'build'
  | 'capability'
  | 'compatibility'
  | 'distribution'
  | 'enable'
  | 'installDetail'
  | 'restart'
  | 'selection'
  | 'shell'
  | 'trust'
  | 'unsupported';

/**
 * The infer step makes the condition apply to each application's panel separately, and the result
 * is a union of all their text objects.
 */
type TextsOf<Panels extends Record<ApplicationRuntimeId, unknown>> = Panels[ApplicationRuntimeId] extends infer Panel
  ? Panel extends Record<Language, infer Texts>
    ? Texts
    : never
  : never;
/**
 * The keys of a union are those that all its members have. Of panelNotices that leaves intro,
 * privacy and uninstallDetail; boundary drops out because obsidian has none, and is optional
 * through OwnText.
 */
type Shared<Texts> = Pick<Texts, keyof Texts>;

export type ApplicationPanelTexts = (typeof commonTexts)[Language] &
  Shared<TextsOf<typeof panelTexts>> &
  Shared<TextsOf<typeof panelNotices>> &
  Partial<Record<OwnText, string>>;

/**
 * Later spreads win, so a notice replaces a panel text or common text with the same key.
 */
export const applicationPanelTexts = (
  application: ApplicationRuntimeId,
  language: Language,
): ApplicationPanelTexts => ({
  ...commonTexts[language],
  ...panelTexts[application][language],
  ...panelNotices[application][language],
});

/**
 * A false entry is a condition that does not hold, and say drops it.
 */
type Now = (status: ApplicationRuntimeStatus) => readonly (OwnText | false)[];

interface PanelRow {
  /** The name until the application itself reports one. */
  product: string;
  /** Folded up. */
  details: readonly OwnText[];
  /** Always visible. */
  advice?: readonly OwnText[];
  /** Label of the detected build or shell. */
  build?: OwnText;
  /** Actions that are disabled while the application is too old for the integration. */
  needsCompatible?: readonly ('install' | 'update')[];
  adviceNow?: Now;
  /**
   * Unlike adviceNow, these are shown in the style of a notice.
   */
  warningsNow?: Now;
}

const askForRestart: Now = ({ restartRequired }) => [restartRequired && 'restart'];

const rows: Readonly<Record<ApplicationRuntimeId, PanelRow>> = {
  vscode: {
    product: 'Visual Studio Code',
    details: ['boundary'],
    // Only before installation: a broken integration does not bring this advice back.
    adviceNow: ({ integration }) => [integration === 'not_installed' && 'trust'],
  },
  jetbrains: {
    product: 'JetBrains IDE',
    details: ['boundary', 'compatibility'],
    build: 'build',
    needsCompatible: ['install', 'update'],
    // Both can hold at once and then give two warnings. An IDE that was not found is not called
    // unsupported as well.
    warningsNow: (status) => [
      status.availability === 'detected' && !status.compatible && 'unsupported',
      ...askForRestart(status),
    ],
  },
  terminal: {
    product: 'Terminal / Shell',
    details: ['boundary', 'bashBoundary'],
    advice: ['restart'],
    build: 'shell',
    needsCompatible: ['install'],
    // For the terminal, the text behind this key is about a start-up file that is a symbolic link,
    // not about an old version. Restart is missing here because it is fixed advice above.
    warningsNow: ({ availability, compatible }) => [availability === 'detected' && !compatible && 'unsupported'],
  },
  browser: {
    product: 'Chrome / Edge',
    details: ['boundary'],
    advice: ['distribution'],
    build: 'build',
  },
  obsidian: {
    product: 'Obsidian',
    details: ['selection', 'distribution'],
    advice: ['enable'],
    build: 'build',
  },
  blender: {
    product: 'Blender',
    details: ['capability', 'distribution'],
    advice: ['installDetail'],
    build: 'build',
    needsCompatible: ['install'],
    warningsNow: askForRestart,
  },
  wps: {
    product: 'WPS Office',
    details: ['capability', 'distribution'],
    advice: ['installDetail'],
    build: 'build',
    needsCompatible: ['install'],
    warningsNow: askForRestart,
  },
};

/** The texts and available actions of a panel, for the application's current status. */
export function applicationPanel(status: ApplicationRuntimeStatus, language: Language) {
  const { application, availability, integration, compatible } = status;
  const { installedExtensionVersion, expectedExtensionVersion, detectedProduct, detectedBuild, detectedVersion } =
    status;
  const { product, details, advice = [], build, needsCompatible = [], adviceNow, warningsNow } = rows[application];
  const texts = applicationPanelTexts(application, language);
  // False entries and keys without a text both vanish silently, so a forgotten text shows up only
  // in the test that counts them.
  const say = (keys: readonly (OwnText | false)[] = []) => keys.flatMap((key) => (key && texts[key]) || []);
  // The shell reports "bash GNU bash, version 5.2.15(1)-release"; name and number are enough.
  const short = (said: string) =>
    application === 'terminal' ? said.replace(/^([a-z]+ )?.*?(\d+(\.\d+)+).*$/s, '$1$2') : said;
  // Any other state, broken included, counts as not installed and so never offers an update.
  const isInstalled = integration === 'installed';
  const isDetected = availability === 'detected';
  const canTakeIt = isDetected && compatible;
  // For a terminal, "zsh 5.9 (arm)" is first cut to "zsh 5.9" and then shown as "v5.9"; text
  // without a dotted number is not cut. An update is available whenever the two versions differ,
  // even if the installed one is higher. Installing always needs detected software, while updating
  // is free unless the row demands compatibility. The facts have a build entry only if the row
  // names a label for it, so vscode has four and the others five.
  return {
    texts,
    heading: application === 'vscode' ? product : (detectedProduct ?? product),
    version: detectedVersion && `v${short(detectedVersion).replace(/^[a-z]+ /, '')}`,
    details: say(details),
    advice: say(advice),
    adviceNow: say(adviceNow?.(status)),
    warningsNow: say(warningsNow?.(status)),
    facts: [
      [texts.expected, expectedExtensionVersion],
      [texts.installed, installedExtensionVersion ?? '—'],
      ...(build ? [[texts[build], detectedBuild ? short(detectedBuild) : '—']] : []),
      [texts.sessions, String(status.activeSessionCount)],
      [texts.lastEvent, status.lastEventAt ? formatEventTime(status.lastEventAt, language) : texts.never],
    ].map((fact) => fact.join(' · ')),
    isInstalled,
    updateAvailable: isInstalled && installedExtensionVersion !== expectedExtensionVersion,
    canInstall: needsCompatible.includes('install') ? canTakeIt : isDetected,
    canUpdate: needsCompatible.includes('update') ? canTakeIt : true,
    canOpen: isDetected,
  };
}
