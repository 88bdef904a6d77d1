/*
 * Defines the scenes and works out which one is on at a given time. Preferences are first
 * completed and corrected, then ordered into a rotation, and the time since the start is mapped
 * onto that rotation. Nothing is stored between calls, so equal times and preferences give equal
 * results.
 */
import {
  defaultRestScreenPreferences,
  type Language,
  type RestSceneId,
  type RestScreenPreferences,
  restSceneIds,
} from '../../../shared/values.ts';

export interface RestSceneDefinition {
  energy: 'calm' | 'active';
  /**
   * Length of the scene's turn in the rotation. A scene on its own ignores it.
   */
  durationMs: number;
  title: Record<Language, string>;
  subtitle: Record<Language, string>;
  /** For displays without the characters. */
  extensionTitle: Record<Language, string>;
}

/**
 * The 18_000 ms of the football scene equal the length of the compiled performance.
 */
export const restScenes: Readonly<Record<RestSceneId, RestSceneDefinition>> = {
  'playground-walk': {
    energy: 'calm',
    durationMs: 105_000,
    title: { zh: '操场散步', en: 'Playground Walk' },
    subtitle: {
      zh: '绒绒团和莓果果，正在并肩慢慢散步',
      en: 'Tuftling and Brindel are taking a slow walk together',
    },
    extensionTitle: { zh: '操场延伸屏', en: 'Playground extension display' },
  },
  'desktop-football': {
    energy: 'active',
    durationMs: 18_000,
    title: { zh: '桌面足球时刻', en: 'Desktop Football Moment' },
    subtitle: {
      zh: '绒绒团和莓果果，正在认真接住彼此的球',
      en: 'Tuftling and Brindel are reading each other’s passes',
    },
    extensionTitle: { zh: '桌面足球延伸屏', en: 'Desktop football extension display' },
  },
};

export interface ScenePosition {
  sceneId: RestSceneId;
  /**
   * Can exceed the scene's duration when it is the only one.
   */
  sceneElapsedMs: number;
  /** Counts the scenes that have begun. */
  cycleIndex: number;
  /** There is only this scene. */
  isOnly: boolean;
}

/** Fills in defaults. At least one scene is enabled, and the fixed one is among the enabled ones. */
export function normalizeRestScreenPreferences(given: Partial<RestScreenPreferences>): RestScreenPreferences {
  // Filtering the known ids drops unknown ones and duplicates, and keeps their standard order.
  const known = restSceneIds.filter((id) => given.enabledSceneIds?.includes(id));
  // Copied, so that callers don't get the shared constant itself.
  const enabledSceneIds = known.length ? known : [...restSceneIds];
  const wanted = given.fixedSceneId ?? defaultRestScreenPreferences.fixedSceneId;
  return {
    mode: given.mode === 'fixed' ? 'fixed' : 'rotate',
    fixedSceneId: enabledSceneIds.includes(wanted) ? wanted : enabledSceneIds[0]!,
    enabledSceneIds,
  };
}

/** Alternates calm and lively scenes. */
export function restSceneRotation(preferences: Partial<RestScreenPreferences>): RestSceneId[] {
  const { enabledSceneIds } = normalizeRestScreenPreferences(preferences);
  const [calm, active] = (['calm', 'active'] as const).map((energy) =>
    enabledSceneIds.filter((id) => restScenes[id].energy === energy),
  ) as [RestSceneId[], RestSceneId[]];
  // One turn per enabled scene is enough for the longer of both lists, and gaps in the shorter one
  // are dropped: calm A and B with active C give A, C, B.
  return enabledSceneIds.flatMap((_, turn) => [calm[turn], active[turn]].filter((id) => id !== undefined));
}

/** The scene at a time after the start. The result is the same on every display. */
export function resolveRestScene(elapsedMs: number, preferences: Partial<RestScreenPreferences>): ScenePosition {
  // A time before the start counts as the start.
  const elapsed = Math.max(0, elapsedMs);
  const { mode, fixedSceneId } = normalizeRestScreenPreferences(preferences);
  const rotation = mode === 'fixed' ? [fixedSceneId] : restSceneRotation(preferences);
  // The time isn't wrapped here and the index stays 0, so a programme with one scene sees no
  // change.
  if (rotation.length === 1) return { sceneId: rotation[0]!, sceneElapsedMs: elapsed, cycleIndex: 0, isOnly: true };

  const total = rotation.reduce((sum, id) => sum + restScenes[id].durationMs, 0);
  let sceneElapsedMs = elapsed % total;
  let index = 0;
  // The last scene needs no check, because the remainder is less than the total. After 230_000 ms
  // the remainder is 107_000, which is 2000 ms into the second scene, with a `cycleIndex` of 1 * 2
  // + 1 = 3.
  while (index < rotation.length - 1 && sceneElapsedMs >= restScenes[rotation[index]!].durationMs) {
    sceneElapsedMs -= restScenes[rotation[index]!].durationMs;
    index++;
  }
  return {
    sceneId: rotation[index]!,
    sceneElapsedMs,
    cycleIndex: Math.floor(elapsed / total) * rotation.length + index,
    isOnly: false,
  };
}
