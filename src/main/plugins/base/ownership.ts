/*
 * Holds one constant table that links a plugin id to source paths, to directories of packaged
 * resources and to notes about the data kept for the user. Entries for editors, browsers and
 * similar programs come from a small helper, because their paths follow one pattern; the rest are
 * written out by hand. The code here does nothing but build the table and pass it through
 * deepFreeze. It opens no path and checks none, so a renamed source file or directory has to be
 * renamed here by hand as well.
 */
import { deepFreeze } from '../../../shared/json.ts';

/** What belongs to each plugin: its code, its resources, and the data that it keeps for its user. */

/**
 * The stage of the migration in which a plugin became a package. Plugins of the core always come with the application.
 */
export type DistributionStage = 'core' | 'g8.3' | 'g8.4' | 'g8.5';

/**
 * Ownership here is not exclusive, so an entry alone does not tell what may be deleted. The path
 * src/main/agentRuntime/desktopHookAdapters stands under both agent.qwenwork and agent.workbuddy,
 * and src/main/nativePet/manager under both integration.native-pet and native-pet.codex-surfaces.
 * Data is shared in the same way: config.petNames is kept for resource.characters and for
 * system.pet-shell. Before removing something for one plugin, search the whole table for other
 * entries with the same string.
 */
export interface PluginOwnershipEntry {
  /**
   * Unique within the table, though nothing here enforces it. The ids are the same set that the
   * start order in registry.test.ts lists, so a plugin that is added or renamed there needs the
   * same change here.
   */
  readonly id: string;
  /**
   * Only resource.characters and the two system shells have the stage "core". The entries made by
   * the helper below all get g8.4, the two native pet entries have g8.3, and the remaining ones
   * g8.5.
   */
  readonly stage: DistributionStage;
  /**
   * Paths start at src and have no file extension, so a comparison with real file names must allow
   * for one. For example, src/main/reminders/service is not equal to the name of a TypeScript
   * file. The list can mix code of the main process, the renderer and the preload script, as the
   * entry of system.settings-shell does for the last two.
   */
  readonly ownerPaths: readonly string[];
  /**
   * Empty when the entry names no packaged resources. Separate directories are listed one by one,
   * not by a common parent: builtin.rest-screen has four, two for each of two characters, since
   * other things may lie beside them. A directory that a second plugin reads is listed once, under
   * its owner. So resources/native-pets stands under native-pet.codex-surfaces, which names
   * agent.dsh as a consumer, while the list of agent.dsh itself is empty.
   */
  readonly bundledResourceRoots: readonly string[];
  /** Descriptions, settings or paths. */
  readonly retainedData: readonly string[];
  /** Other plugins that read the resources of this one. */
  readonly sharedResourceConsumers?: readonly string[];
}

/**
 * Key and name are separate because the paths need different capitals. With "vscode" and "Vscode"
 * the id becomes application.vscode, and the paths end in applicationVscodeRuntime, vscodeAdapter
 * and VscodeIntegrationPanel. A new key therefore changes the id and the adapter path, a new name
 * the other two paths. The helper takes exactly one resource directory and sets no consumers; an
 * entry that needs more must be written out in full.
 */
const application = (
  key: string,
  name: string,
  resources: string,
  retainedData: readonly string[],
): PluginOwnershipEntry => ({
  id: `application.${key}`,
  stage: 'g8.4',
  ownerPaths: [
    `src/main/plugins/application${name}Runtime`,
    `src/main/applicationRuntime/${key}Adapter`,
    `src/renderer/src/settings/${name}IntegrationPanel`,
  ],
  bundledResourceRoots: [resources],
  retainedData,
});

/** Each plugin comes after those that it requires. */
export const pluginOwnershipCatalog: readonly PluginOwnershipEntry[] = deepFreeze([
  {
    id: 'resource.characters',
    stage: 'core',
    ownerPaths: [
      'src/shared/characterResources',
      'src/main/plugins/characterResourcesRuntime',
      'src/renderer/src/pet/characterCatalog',
    ],
    bundledResourceRoots: [],
    retainedData: ['config.activeCharacterId', 'config.petNames'],
  },
  {
    id: 'system.pet-shell',
    stage: 'core',
    ownerPaths: ['src/renderer/src/App', 'src/renderer/src/pet/PetView'],
    bundledResourceRoots: [],
    retainedData: ['config.petPos', 'config.activeCharacterId', 'config.petNames'],
  },
  {
    id: 'system.settings-shell',
    stage: 'core',
    ownerPaths: [
      'src/renderer/src/settings/SettingsApp',
      'src/renderer/src/settings/AccessCenterPanel',
      'src/preload/settings',
    ],
    bundledResourceRoots: [],
    retainedData: ['userData/config.json', 'userData/plugins/system.plugin-preferences/state.json'],
  },
  {
    id: 'builtin.desktop-archive',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/desktopArchiveRuntime',
      'src/main/desktopArchive',
      'src/renderer/src/dropTargetController',
    ],
    bundledResourceRoots: [],
    retainedData: ['config.desktopArchiveFolderName', 'user-selected desktop archive directory'],
  },
  {
    id: 'builtin.rest-screen',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/restScreenRuntime',
      'src/main/restScreen/service',
      'src/renderer/src/rest/RestScreen',
    ],
    bundledResourceRoots: [
      'src/renderer/public/assets/characters/mossbell/rest-screen',
      'src/renderer/public/assets/characters/mossbell/football',
      'src/renderer/public/assets/characters/brindel/rest-screen',
      'src/renderer/public/assets/characters/brindel/football',
    ],
    retainedData: ['config.restScreenPreferences'],
  },
  {
    id: 'builtin.personal-reminders',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/personalRemindersRuntime',
      'src/main/reminders/service',
      'src/main/reminders/storage',
      'src/renderer/src/settings/ReminderSettingsPanel',
    ],
    bundledResourceRoots: [],
    retainedData: ['userData/reminders encrypted repository', 'safe-storage keyring'],
  },
  {
    id: 'builtin.interaction-packs',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/interactionPacksRuntime',
      'src/renderer/src/pet/petLongPressModes',
      'src/renderer/src/pet/petShakeDizzy',
    ],
    bundledResourceRoots: [
      'src/renderer/public/assets/pet-dizzy',
      'src/renderer/public/assets/pet-shake',
      'src/renderer/public/assets/pet-shot-put',
    ],
    retainedData: ['config.petTossEnabled'],
  },
  {
    id: 'builtin.proactive-companion',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/proactiveCompanionRuntime',
      'src/main/proactive/service',
      'src/main/content/service',
      'src/main/tapContent/service',
      'src/main/routineContent/service',
    ],
    bundledResourceRoots: ['resources/content'],
    retainedData: ['userData/content state/cache', 'config.proactivePromptsEnabled'],
  },
  {
    id: 'builtin.conversation-center',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/conversationRuntime',
      'src/main/conversation/service',
      'src/main/conversation/storage',
      'src/renderer/src/conversation/ConversationApp',
    ],
    bundledResourceRoots: [],
    retainedData: ['userData/chat encrypted repository', 'safe-storage keyring'],
  },
  {
    id: 'integration.agent-runtime',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/agentRuntime/manager',
      'src/main/agentRuntime/discovery',
      'src/renderer/src/settings/AgentRuntimePanel',
    ],
    bundledResourceRoots: [],
    retainedData: ['userData/agent-runtime/state-v1.json', 'host-owned agent configuration'],
  },
  {
    id: 'agent.codex',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/agentCodexRuntime',
      'src/main/agentRuntime/codexAdapter',
      'src/main/agentRuntime/codexPlugin',
    ],
    bundledResourceRoots: [],
    retainedData: ['host-owned Codex plugin configuration'],
  },
  {
    id: 'agent.dsh',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/agentDshRuntime',
      'src/main/agentRuntime/dshAdapter',
      'src/main/agentRuntime/dshBundle',
    ],
    bundledResourceRoots: [],
    retainedData: ['userData/agent-runtime/dsh-plugin', 'host-owned dsh plugin configuration'],
  },
  {
    id: 'agent.qwenwork',
    stage: 'g8.5',
    ownerPaths: ['src/main/plugins/agentQwenWorkRuntime', 'src/main/agentRuntime/desktopHookAdapters'],
    bundledResourceRoots: [],
    retainedData: ['host-owned QwenWork hook configuration'],
  },
  {
    id: 'agent.workbuddy',
    stage: 'g8.5',
    ownerPaths: ['src/main/plugins/agentWorkBuddyRuntime', 'src/main/agentRuntime/desktopHookAdapters'],
    bundledResourceRoots: [],
    retainedData: ['host-owned WorkBuddy hook configuration'],
  },
  application('vscode', 'Vscode', 'resources/vscode-extension', ['host-owned VS Code extension installation']),
  application('jetbrains', 'Jetbrains', 'resources/jetbrains-plugin', ['host-owned JetBrains plugin installation']),
  application('browser', 'Browser', 'resources/browser-extension', [
    'user-approved browser sites',
    'host-owned browser extension installation',
  ]),
  application('obsidian', 'Obsidian', 'resources/obsidian-plugin', ['user-selected Obsidian vault authorization']),
  application('blender', 'Blender', 'resources/blender-extension', ['host-owned Blender extension installation']),
  application('wps', 'Wps', 'resources/wps-addin', ['host-owned WPS add-in installations']),
  application('terminal', 'Terminal', 'resources/shell-integration', ['host-owned shell startup configuration']),
  {
    id: 'integration.native-pet',
    stage: 'g8.3',
    ownerPaths: ['src/main/nativePet/manager', 'src/renderer/src/settings/NativePetPanel'],
    bundledResourceRoots: [],
    retainedData: ['userData/native-pets/state-v1.json', 'userData/native-pets/backup'],
  },
  {
    id: 'native-pet.codex-surfaces',
    stage: 'g8.3',
    ownerPaths: ['src/main/plugins/nativePetCodexSurfacesRuntime', 'src/main/nativePet/manager'],
    bundledResourceRoots: ['resources/native-pets'],
    retainedData: ['host-owned Codex pet selections', 'userData/native-pets/backup'],
    sharedResourceConsumers: ['agent.dsh'],
  },
  {
    id: 'integration.wechat-experiment',
    stage: 'g8.5',
    ownerPaths: [
      'src/main/plugins/wechatExperimentRuntime',
      'src/main/integrations/wechat/runtime',
      'src/renderer/src/settings/WechatExperimentPanel',
    ],
    bundledResourceRoots: [],
    retainedData: ['userData/integrations/wechat encrypted state'],
  },
]);
