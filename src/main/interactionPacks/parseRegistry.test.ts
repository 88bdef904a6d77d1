import { expect, test } from 'vitest';
import { ZodError } from 'zod';
import { defaultInteractionPackRegistry } from '../../shared/interactionPacks.ts';
import { parseInteractionPackRegistry } from './parseRegistry.ts';

const defaults = defaultInteractionPackRegistry;
const [toss] = defaults.longPressModes;
const [dizzy] = defaults.shakeReactions;

function complaintOf(changes: object) {
  try {
    parseInteractionPackRegistry({ ...defaults, ...changes });
  } catch (error) {
    if (error instanceof ZodError) return error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
    throw error;
  }
  return [];
}

test('a registry is refused for each thing that is wrong with it', () => {
  const wrong: [object, string][] = [
    [{ extra: 1 }, ''],
    [{ schemaVersion: 2 }, 'schemaVersion'],
    [{ longPressModes: [] }, 'longPressModes'],
    [{ longPressModes: [...defaults.longPressModes, toss] }, 'longPressModes'],
    [{ longPressModes: [toss, toss] }, 'longPressModes: long-press provider ids must be unique'],
    [{ longPressModes: [{ ...toss, cue: 'wings' }] }, 'longPressModes.0.cue'],
    [
      { longPressModes: [{ ...toss, normalPlaybackMaxMs: 800, reducedMotionPlaybackMaxMs: 900 }] },
      'longPressModes.toss.reducedMotionPlaybackMaxMs: reduced-motion duration cannot exceed normal duration',
    ],
    [{ shakeReactions: [dizzy, dizzy] }, 'shakeReactions: shake provider ids must be unique'],
    ...[99, 6001, 150.5].map((time): [object, string] => [
      { shakeReactions: [{ ...dizzy, reactionDurationMs: time }] },
      'shakeReactions.0.reactionDurationMs',
    ]),
  ];
  for (const [changes, complaint] of wrong) {
    expect(complaintOf(changes), JSON.stringify(changes)).toEqual([expect.stringContaining(complaint)]);
  }
  expect(complaintOf({ shakeReactions: [{ ...dizzy, reactionDurationMs: 100, recoveryDurationMs: 6000 }] })).toEqual(
    [],
  );
});

test('nobody can change a registry that was handed out, nor through what it was made from', () => {
  const source = structuredClone(defaults) as unknown as { longPressModes: { allowsShake: boolean }[] };
  const registry = parseInteractionPackRegistry(source);
  source.longPressModes[0]!.allowsShake = false;
  expect(registry).toEqual(defaults);
  for (const part of [registry, registry.longPressModes, registry.longPressModes[0], registry.shakeReactions[0]]) {
    expect(Object.isFrozen(part)).toBe(true);
  }
});
