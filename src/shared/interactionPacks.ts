/** Which games and shake reactions the pet knows, and how long they may take. */

import { z } from 'zod';

export const longPressModeIds = ['toss', 'shot-put', 'wind-up', 'burrow', 'bubble', 'paper-plane'] as const;
export type LongPressModeId = (typeof longPressModeIds)[number];

export const knownShakeReactionIds = ['dizzy', 'lost', 'wobble', 'feign', 'echo', 'bubbles'] as const;
export type ShakeReactionId = (typeof knownShakeReactionIds)[number];

const duration = z.int().min(100).max(6000);

const longPressModeSpec = z.strictObject({
  id: z.enum(longPressModeIds),
  stage: z.enum(['native-window', 'local', 'fullscreen']),
  /** Whether a shake is noticed while the pet is held in this mode. */
  allowsShake: z.boolean(),
  cue: z.enum(['hands', 'gravity', 'orbit', 'holes', 'bubble', 'plane']),
  normalPlaybackMaxMs: duration,
  reducedMotionPlaybackMaxMs: duration,
});
export type LongPressModeSpec = Readonly<z.infer<typeof longPressModeSpec>>;

const shakeReactionSpec = z.strictObject({
  id: z.enum(knownShakeReactionIds),
  reactionDurationMs: duration,
  recoveryDurationMs: duration,
});
export type ShakeReactionSpec = Readonly<z.infer<typeof shakeReactionSpec>>;

const hasUniqueIds = (entries: readonly { id: string }[]) =>
  new Set(entries.map(({ id }) => id)).size === entries.length;

const registrySchema = z.strictObject({
  schemaVersion: z.literal(1),
  providerId: z.literal('builtin.interaction-packs'),
  longPressModes: z
    .array(longPressModeSpec)
    .min(1)
    .max(6)
    .refine(hasUniqueIds, 'long-press provider ids must be unique')
    .superRefine((modes, context) => {
      for (const { id, normalPlaybackMaxMs, reducedMotionPlaybackMaxMs } of modes) {
        if (reducedMotionPlaybackMaxMs <= normalPlaybackMaxMs) continue;
        context.addIssue({
          code: 'custom',
          path: [id, 'reducedMotionPlaybackMaxMs'],
          message: 'reduced-motion duration cannot exceed normal duration',
        });
      }
    }),
  shakeReactions: z.array(shakeReactionSpec).min(1).max(6).refine(hasUniqueIds, 'shake provider ids must be unique'),
});

export interface InteractionPackRegistry {
  readonly schemaVersion: 1;
  readonly providerId: 'builtin.interaction-packs';
  readonly longPressModes: readonly LongPressModeSpec[];
  readonly shakeReactions: readonly ShakeReactionSpec[];
}

const frozenCopies = <Entry extends object>(entries: readonly Entry[]): readonly Readonly<Entry>[] =>
  Object.freeze(entries.map((entry) => Object.freeze({ ...entry })));

/** Throws the schema's error for anything that is no registry; the answer never changes. */
export function parseInteractionPackRegistry(value: unknown): InteractionPackRegistry {
  const { schemaVersion, providerId, longPressModes, shakeReactions } = registrySchema.parse(value);
  return Object.freeze({
    schemaVersion,
    providerId,
    longPressModes: frozenCopies(longPressModes),
    shakeReactions: frozenCopies(shakeReactions),
  });
}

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

const reaction = (id: ShakeReactionId, reactionDurationMs: number, recoveryDurationMs: number): ShakeReactionSpec => ({
  id,
  reactionDurationMs,
  recoveryDurationMs,
});

export const defaultInteractionPackRegistry = parseInteractionPackRegistry({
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
});
