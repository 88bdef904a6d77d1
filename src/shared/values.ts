/** Values that several features share. Lists are in the order in which users see them. */

export const supportedLanguages = ['zh', 'en'] as const;
export type Language = (typeof supportedLanguages)[number];

/** Another program may have the keys, and in a Wayland session they come only while an X program has the keyboard. */
export type ShortcutWorks = 'always' | 'sometimes' | 'never';

export const restSceneIds = ['playground-walk', 'desktop-football'] as const;
export type RestSceneId = (typeof restSceneIds)[number];

export const restScreenModes = ['rotate', 'fixed'] as const;
export type RestScreenMode = (typeof restScreenModes)[number];

export const knownCharacterIds = ['mossbell', 'brindel'] as const;
export type CharacterId = (typeof knownCharacterIds)[number];

export const guideIds = ['first-run', 'brindel-announcement'] as const;
export type GuideId = (typeof guideIds)[number];

export const chatHistoryModes = ['unasked', 'encrypted', 'session'] as const;
export type ChatHistoryMode = (typeof chatHistoryModes)[number];

export const dockModes = ['compact', 'always'] as const;
export type DockMode = (typeof dockModes)[number];

export const dockEdges = ['free', 'top', 'right', 'bottom', 'left'] as const;
export type DockEdge = (typeof dockEdges)[number];

export const agentRuntimeIds = ['codex', 'dsh', 'qwenwork', 'workbuddy'] as const;
export type AgentRuntimeId = (typeof agentRuntimeIds)[number];

export const petActions = ['greet', 'start_work', 'celebrate', 'check_in', 'rest'] as const;
export type PetAction = (typeof petActions)[number];

export const agentSourceIds = ['codex_app', 'codex_cli', 'dsh_web', 'qwenwork_desktop', 'workbuddy_desktop'] as const;
export type AgentSourceId = (typeof agentSourceIds)[number];

const runtimesOfSources = {
  codex_app: 'codex',
  codex_cli: 'codex',
  dsh_web: 'dsh',
  qwenwork_desktop: 'qwenwork',
  workbuddy_desktop: 'workbuddy',
} as const satisfies Record<AgentSourceId, AgentRuntimeId>;

/** The agent of an app, command line or page. */
export const runtimeForTarget = (target: AgentSourceId): AgentRuntimeId => runtimesOfSources[target];

export const nativePetTargets = ['chatgpt_app', 'codex_cli', 'chatgpt_web'] as const;
export type NativePetTarget = (typeof nativePetTargets)[number];

export const nativePetInstallStates = ['not_installed', 'current', 'update_available', 'invalid'] as const;
export type NativePetInstallState = (typeof nativePetInstallStates)[number];

export const nativePetSelectionStates = ['selected', 'not_selected', 'unknown'] as const;
export type NativePetSelectionState = (typeof nativePetSelectionStates)[number];

export const nativePetVerificationStates = ['not_verified', 'verified'] as const;
export type NativePetVerificationState = (typeof nativePetVerificationStates)[number];

export const defaultCharacterId: CharacterId = 'mossbell';

export const defaultPetNames: Readonly<Record<CharacterId, string>> = { mossbell: '绒绒团', brindel: '莓果果' };

export const getDefaultPetName = (characterId: CharacterId): string => defaultPetNames[characterId];

const englishPetNames: Readonly<Record<CharacterId, string>> = { mossbell: 'Little Tuftling', brindel: 'Brindel' };

/** The name to show. Default names are stored in Chinese, and translated here. */
export const petNameIn = (language: Language, characterId: CharacterId, petName: string): string =>
  language === 'en' && petName === defaultPetNames[characterId] ? englishPetNames[characterId] : petName;

/** The name to store for a typed text. An empty text or the translated default name stores the default. */
export function petNameToStore(language: Language, characterId: CharacterId, typed: string): string {
  const name = getDefaultPetName(characterId);
  return !typed || typed === petNameIn(language, characterId, name) ? name : typed;
}

export interface RestScreenPreferences {
  mode: RestScreenMode;
  fixedSceneId: RestSceneId;
  enabledSceneIds: RestSceneId[];
}

export const defaultRestScreenPreferences: Readonly<RestScreenPreferences> = {
  mode: 'rotate',
  fixedSceneId: 'playground-walk',
  enabledSceneIds: ['playground-walk', 'desktop-football'],
};

export const defaultArchiveFolderName = '绒绒团收纳箱';
export const maxArchiveItems = 20;

/** The current versions of guides and consent texts. The versions that a user has seen are stored. */
export const onboardingGuideVersion = 1;
export const announcementGuideVersion = 1;
export const historyConsentVersion = 1;
export const wechatConsentVersion = 2;

const farthestCoordinate = 1_000_000;

/** Rounds the coordinates. Undefined when they cannot be on a screen. */
export function validateScreenPoint(x: number, y: number): { x: number; y: number } | undefined {
  const usable = (value: number) => Number.isFinite(value) && Math.abs(value) <= farthestCoordinate;
  return usable(x) && usable(y) ? { x: Math.round(x), y: Math.round(y) } : undefined;
}
