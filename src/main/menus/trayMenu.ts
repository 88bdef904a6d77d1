/*
 * Puts an icon into the tray and sends its clicks and menu entries to the window actions, the app
 * or a feature. The constructor builds the menu once, and a change of language needs another
 * rebuild, which replaces tooltip and menu on the same icon. The two feature entries try their
 * feature at once and wait for its start only if it proves unavailable. Disposing destroys the
 * icon, so it comes last.
 */
import type { SettingsTarget } from '../../shared/channels/pet.ts';
import { appTexts } from '../../shared/i18n/app.ts';
import type { Language } from '../../shared/values.ts';
import type { Desktop, Tray } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import { type PluginFeatureName, pluginOf } from '../ports/families.ts';
import type { FeatureHandles } from '../ports/table.ts';

/** On macOS the title stands in for the picture. */
const pawPrints = ' \u{1F43E}';

export interface TrayActions {
  togglePetWindow(): void;
  openSettingsWindow(target?: SettingsTarget): void;
  requestUpdateCheck(): Promise<void>;
}

interface TrayGiven {
  desktop: Pick<Desktop, 'app' | 'tray'>;
  icon: Uint8Array;
  features: FeatureHandles;
  actions: TrayActions;
  /** Resolves when a feature runs, or is known to be off. */
  whenStarted(name: PluginFeatureName): Promise<void>;
  log: Pick<Log, 'logError'>;
  language: Language;
}

/** The way to everything while no window is open. */
export class TrayMenu {
  readonly #given: TrayGiven;
  readonly #tray: Tray;

  constructor(given: TrayGiven) {
    this.#given = given;
    this.#tray = given.desktop.tray.create(given.icon);
    this.#tray.setTitle(pawPrints);
    this.#tray.on('click', () => given.actions.togglePetWindow());
    // Reads both private fields, so it must follow their assignment.
    this.rebuildTrayMenu(given.language);
  }

  rebuildTrayMenu(language: Language): void {
    const texts = appTexts[language];
    const { desktop, actions, features } = this.#given;
    const { restScreen, conversation } = features;
    this.#tray.setToolTip(texts.trayTooltip);
    this.#tray.setContextMenu([
      { label: texts.trayVersion(desktop.app.getVersion()), enabled: false },
      { type: 'separator' },
      { label: texts.trayToggle, click: () => actions.togglePetWindow() },
      { label: texts.trayRestScreen, click: () => this.#use('restScreen', () => restScreen.toggle()) },
      { label: texts.trayConversation, click: () => this.#use('conversation', () => conversation.openWindow()) },
      { label: texts.trayCheckUpdate, click: () => actions.requestUpdateCheck() },
      { label: texts.traySettings, click: () => actions.openSettingsWindow() },
      { type: 'separator' },
      { label: texts.trayQuit, click: () => desktop.app.quit() },
    ]);
  }

  /** Waits for a feature that is still starting. For one that is off, shows its card in the plugin center. */
  async #use(name: PluginFeatureName, use: () => unknown): Promise<void> {
    const { whenStarted, actions, log } = this.#given;
    // Runs the action itself and is no mere probe. True means that it failed with
    // DEPENDENCY_UNAVAILABLE; after any other failure, which is logged here, it gives false, so
    // the action is not tried again.
    const isUnavailable = async () => {
      try {
        await use();
        return false;
      } catch (error) {
        if ((error as { runtimeCode?: string }).runtimeCode === 'DEPENDENCY_UNAVAILABLE') return true;
        log.logError('tray.featureFailed', error, { feature: name });
        return false;
      }
    };
    if (!(await isUnavailable())) return;
    await whenStarted(name);
    // The second try serves a feature that was still starting, so one click is enough. A feature
    // that is off fails again with the same code and leads to its card.
    if (await isUnavailable()) actions.openSettingsWindow({ pluginId: pluginOf(name).id });
  }

  dispose(): void {
    this.#tray.destroy();
  }
}
