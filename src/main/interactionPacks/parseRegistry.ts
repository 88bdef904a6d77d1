import { z } from 'zod';
import {
  type InteractionPackRegistry,
  knownShakeReactionIds,
  type LongPressModeSpec,
  longPressModeIds,
  type ShakeReactionSpec,
} from '../../shared/interactionPacks.ts';

const duration = z.int().min(100).max(6000);

const longPressModeSpec: z.ZodType<LongPressModeSpec> = z.strictObject({
  id: z.enum(longPressModeIds),
  stage: z.enum(['native-window', 'local', 'fullscreen']),
  allowsShake: z.boolean(),
  cue: z.enum(['hands', 'gravity', 'orbit', 'holes', 'bubble', 'plane']),
  normalPlaybackMaxMs: duration,
  reducedMotionPlaybackMaxMs: duration,
});

const shakeReactionSpec: z.ZodType<ShakeReactionSpec> = z.strictObject({
  id: z.enum(knownShakeReactionIds),
  reactionDurationMs: duration,
  recoveryDurationMs: duration,
});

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

const frozenCopies = <Entry extends object>(entries: readonly Entry[]): readonly Readonly<Entry>[] =>
  Object.freeze(entries.map((entry) => Object.freeze({ ...entry })));

/** Throws for an invalid registry. The result is frozen. */
export function parseInteractionPackRegistry(value: unknown): InteractionPackRegistry {
  const { schemaVersion, providerId, longPressModes, shakeReactions } = registrySchema.parse(value);
  return Object.freeze({
    schemaVersion,
    providerId,
    longPressModes: frozenCopies(longPressModes),
    shakeReactions: frozenCopies(shakeReactions),
  });
}
