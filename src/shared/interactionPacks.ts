/** The pet's games and its reactions to being shaken, with their durations. */

export const longPressModeIds = ['toss', 'shot-put', 'wind-up', 'burrow', 'bubble', 'paper-plane'] as const;
/**
 * Derived from the array, so the list that exists at run time and the type cannot drift apart.
 */
export type LongPressModeId = (typeof longPressModeIds)[number];

export const knownShakeReactionIds = ['dizzy', 'lost', 'wobble', 'feign', 'echo', 'bubbles'] as const;
export type ShakeReactionId = (typeof knownShakeReactionIds)[number];

export interface LongPressModeSpec {
  readonly id: LongPressModeId;
  readonly stage: 'native-window' | 'local' | 'fullscreen';
  /** Whether the pet reacts to shaking while it is held in this mode. */
  readonly allowsShake: boolean;
  readonly cue: 'hands' | 'gravity' | 'orbit' | 'holes' | 'bubble' | 'plane';
  readonly normalPlaybackMaxMs: number;
  /**
   * Upper limit when motion is reduced. In the registry below it is lower than the normal one for
   * every mode: toss drops from 3700 to 640.
   */
  readonly reducedMotionPlaybackMaxMs: number;
}

export interface ShakeReactionSpec {
  readonly id: ShakeReactionId;
  readonly reactionDurationMs: number;
  readonly recoveryDurationMs: number;
}

export interface InteractionPackRegistry {
  /**
   * A literal type, so a registry with another version does not compile until this changes.
   */
  readonly schemaVersion: 1;
  readonly providerId: 'builtin.interaction-packs';
  readonly longPressModes: readonly LongPressModeSpec[];
  readonly shakeReactions: readonly ShakeReactionSpec[];
}

/**
 * Derives allowsShake from the id, so only toss gets true. The two limits are plain numbers in a
 * row, normal first; swapping them would still compile.
 */
const mode = (
  id: LongPressModeId,
  stage: LongPressModeSpec['stage'],
  cue: LongPressModeSpec['cue'],
  normalPlaybackMaxMs: number,
  reducedMotionPlaybackMaxMs: number,
): LongPressModeSpec => ({
  id,
  stage,
  allowsShake: id === 'toss',
  cue,
  normalPlaybackMaxMs,
  reducedMotionPlaybackMaxMs,
});

/**
 * The reaction time comes before the recovery time, and the compiler cannot tell them apart.
 */
const reaction = (id: ShakeReactionId, reactionDurationMs: number, recoveryDurationMs: number): ShakeReactionSpec => ({
  id,
  reactionDurationMs,
  recoveryDurationMs,
});

/**
 * Each known id has one entry here, but the array types do not enforce that. After adding an id
 * above, add its entry by hand.
 */
export const defaultInteractionPackRegistry: InteractionPackRegistry = {
  schemaVersion: 1,
  providerId: 'builtin.interaction-packs',
  longPressModes: [
    mode('toss', 'native-window', 'hands', 3700, 640),
    mode('shot-put', 'fullscreen', 'gravity', 5200, 900),
    mode('wind-up', 'local', 'orbit', 2800, 900),
    mode('burrow', 'fullscreen', 'holes', 3000, 900),
    mode('bubble', 'fullscreen', 'bubble', 5100, 860),
    mode('paper-plane', 'fullscreen', 'plane', 4500, 780),
  ],
  shakeReactions: [
    reaction('dizzy', 3600, 650),
    reaction('lost', 3400, 450),
    reaction('wobble', 2800, 480),
    reaction('feign', 3100, 550),
    reaction('echo', 1650, 420),
    reaction('bubbles', 2200, 450),
  ],
};
