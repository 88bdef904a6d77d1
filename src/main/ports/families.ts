/**
 * The requests that plugins can make of the host, in families: one for each feature, and one for the adapters of the
 * coding agents. A family and the rows of its operations hold all permissions and checks for them.
 */

import { z } from 'zod';
import type { PluginPermission } from '../../shared/plugins.ts';
import { sha256Digest } from '../../shared/schemas.ts';
import { type MethodsOf, type Operation, own } from './row.ts';
import { type FeatureName, operations } from './table.ts';

interface Family {
  readonly operations: Readonly<Record<string, Operation>>;
  /** Its name in error messages. */
  readonly label: string;
  /** Permissions that every request needs. */
  readonly needs: readonly PluginPermission[];
  /** Permissions for switching the feature on and off. Without this column, plugins cannot do that. */
  readonly switching?: readonly PluginPermission[];
  /** Permissions without which the plugin gets no right to the family at all, where that is not `needs`. */
  readonly granting?: readonly PluginPermission[];
  /** The plugin is not switched off while such a request runs, and new ones fail while it is being switched off. */
  readonly isTracked?: boolean;
  readonly maxAnswerBytes: number;
  /** Error messages for answers that fail their check, by request; `any` is for all others. */
  readonly wrongAnswer: { readonly [operation: string]: string; readonly any: string };
}

const mebibyte = 2 ** 20;

/** What an agent's adapter answers after a change of its integration. */
const agentConnection = z.object({ version: z.string().max(80).nullable(), connected: z.boolean() });
const agentProbe = z.object({
  integration: z.enum(['not_configured', 'installed', 'disabled', 'broken']),
  installedVersion: z.string().max(80).nullable(),
  capabilityDigest: sha256Digest.nullable(),
});
type Connects = () => Promise<z.infer<typeof agentConnection>>;

const agentOperations = {
  install: own<Connects>({
    asks: 'install',
    needs: ['process.launch', 'host-config.write'],
    answers: agentConnection,
  }),
  installPet: own<(petId: string) => ReturnType<Connects>>({
    asks: 'install-pet',
    holds: { resourceId: z.string().regex(/^[a-z][a-z\d-]{0,63}$/) },
    needs: ['process.launch', 'host-config.write', 'asset.read'],
    answers: agentConnection,
  }),
  update: own<Connects>({
    asks: 'update',
    needs: ['process.launch', 'host-config.write'],
    answers: agentConnection,
  }),
  resume: own<Connects>({ asks: 'resume', needs: ['process.launch'], answers: agentConnection }),
  pause: own<() => Promise<void>>({ asks: 'pause', ends: true }),
  probePlugin: own<() => Promise<z.infer<typeof agentProbe>>>({
    asks: 'probe',
    needs: ['process.launch'],
    looks: true,
    answers: agentProbe,
    missing: { integration: 'not_configured', installedVersion: null, capabilityDigest: null },
  }),
  selfTest: own<() => Promise<void>>({ asks: 'self-test', needs: ['process.launch'] }),
  uninstall: own<() => Promise<void>>({ asks: 'uninstall', needs: ['process.launch', 'host-config.write'] }),
} satisfies Record<string, Operation>;

/** The operations of one coding agent, as its plugin can request them. */
export type AgentPort = MethodsOf<typeof agentOperations>;

export const families = {
  agentRuntime: {
    operations: agentOperations,
    label: 'Agent runtime',
    needs: ['agent-runtime.control'],
    isTracked: true,
    maxAnswerBytes: mebibyte,
    wrongAnswer: { any: 'Agent runtime adapter 返回无效', probe: 'Agent runtime probe返回无效' },
  },
  nativePet: {
    operations: operations.nativePet,
    label: 'Native pet',
    needs: ['native-pet.control', 'asset.read'],
    granting: ['native-pet.control'],
    isTracked: true,
    maxAnswerBytes: mebibyte / 2,
    wrongAnswer: {
      any: 'Native pet action返回无效',
      overview: 'Native pet overview返回无效',
      'local-package-directory': 'Native pet path返回无效',
      'suggested-web-file-name': 'Native pet path返回无效',
    },
  },
  desktopArchive: {
    operations: operations.desktopArchive,
    label: 'Desktop archive',
    needs: ['desktop.files'],
    switching: [],
    maxAnswerBytes: mebibyte,
    wrongAnswer: { any: 'Desktop archive adapter 返回无效' },
  },
  restScreen: {
    operations: operations.restScreen,
    label: 'Rest screen',
    needs: ['global-shortcut', 'power-events', 'screen.read', 'window.manage'],
    switching: [],
    maxAnswerBytes: mebibyte,
    wrongAnswer: { any: 'Rest screen action返回无效' },
  },
  interactionPacks: {
    operations: operations.interactionPacks,
    label: 'Interaction packs',
    needs: ['asset.read', 'pointer.observe', 'screen.read', 'window.manage'],
    switching: [],
    maxAnswerBytes: mebibyte,
    wrongAnswer: { any: 'Interaction packs enabled返回无效' },
  },
  conversation: {
    operations: operations.conversation,
    label: 'Conversation',
    needs: ['ipc.authorized', 'storage.namespaced'],
    switching: ['window.manage', 'safe-storage'],
    maxAnswerBytes: 128 * mebibyte,
    wrongAnswer: {
      any: 'Conversation adapter返回无效',
      cancel: 'Conversation cancel返回无效',
      'get-title': 'Conversation title返回无效',
    },
  },
  wechatExperiment: {
    operations: operations.wechat,
    label: 'WeChat experiment',
    needs: ['conversation.bridge', 'ipc.authorized', 'network.declared-origin', 'safe-storage', 'storage.namespaced'],
    switching: [],
    maxAnswerBytes: 2 * mebibyte,
    wrongAnswer: { any: 'WeChat experiment adapter返回无效' },
  },
  personalReminders: {
    operations: operations.personalReminders,
    label: 'Personal reminders',
    needs: ['safe-storage'],
    switching: ['notification.deliver', 'power-events', 'window.manage'],
    granting: ['ipc.authorized', 'notification.deliver', 'power-events', 'safe-storage', 'window.manage'],
    maxAnswerBytes: 4 * mebibyte,
    wrongAnswer: {
      any: 'Personal reminders adapter返回无效',
      'discard-proposal': 'Personal reminders boolean返回无效',
      'authorize-chat-send': 'Personal reminders boolean返回无效',
      'has-conflict': 'Personal reminders boolean返回无效',
    },
  },
} satisfies Record<string, Family>;

export type FamilyName = keyof typeof families;

export const familyOf = (name: FamilyName): Family => families[name];

/** The plugin of a feature, and the ids of the host's services that it may use. */
interface FeaturePlugin {
  readonly id: string;
  /** Name of the error that callers get while the plugin is off. */
  readonly unavailable: string;
  /** The family of its requests. A plugin without one switches its feature by writing {active} to `target`. */
  readonly family?: FamilyName;
  /** Stands for the feature itself. */
  readonly target: string;
  /** Stands for the feature's settings. */
  readonly settings?: string;
}

const featurePlugins = {
  nativePet: {
    id: 'native-pet.codex-surfaces',
    unavailable: 'NativePetCodexSurfacesPluginUnavailableError',
    family: 'nativePet',
    target: 'native-pet.codex-surfaces',
  },
  desktopArchive: {
    id: 'builtin.desktop-archive',
    unavailable: 'DesktopArchivePluginUnavailableError',
    family: 'desktopArchive',
    target: 'desktop.archive',
    settings: 'desktop.archive-settings',
  },
  restScreen: {
    id: 'builtin.rest-screen',
    unavailable: 'RestScreenPluginUnavailableError',
    family: 'restScreen',
    target: 'rest-screen.runtime',
    settings: 'rest-screen.settings',
  },
  personalReminders: {
    id: 'builtin.personal-reminders',
    unavailable: 'PersonalRemindersPluginUnavailableError',
    family: 'personalReminders',
    target: 'personal-reminders.runtime',
    settings: 'personal-reminders.settings',
  },
  interactionPacks: {
    id: 'builtin.interaction-packs',
    unavailable: 'InteractionPacksPluginUnavailableError',
    family: 'interactionPacks',
    target: 'interaction-packs.runtime',
    settings: 'interaction-packs.settings',
  },
  proactiveCompanion: {
    id: 'builtin.proactive-companion',
    unavailable: 'ProactiveCompanionPluginUnavailableError',
    target: 'proactive-companion.runtime',
    settings: 'proactive-companion.settings',
  },
  conversation: {
    id: 'builtin.conversation-center',
    unavailable: 'ConversationPluginUnavailableError',
    family: 'conversation',
    target: 'conversation-center.runtime',
  },
  wechat: {
    id: 'integration.wechat-experiment',
    unavailable: 'WechatExperimentPluginUnavailableError',
    family: 'wechatExperiment',
    target: 'wechat-experiment.runtime',
  },
} satisfies { readonly [Name in FeatureName]?: FeaturePlugin };

/** A feature that is reached through its plugin. */
export type PluginFeatureName = keyof typeof featurePlugins;
export const pluginFeatures = Object.keys(featurePlugins) as readonly PluginFeatureName[];

export const pluginOf = (name: PluginFeatureName): FeaturePlugin => featurePlugins[name];

/** How a call and a right are named after their family: "invokeConversation", "controlConversation". */
export const named = <Prefix extends string>(prefix: Prefix, family: FamilyName) =>
  `${prefix}${family.charAt(0).toUpperCase()}${family.slice(1)}` as `${Prefix}${Capitalize<FamilyName>}`;
