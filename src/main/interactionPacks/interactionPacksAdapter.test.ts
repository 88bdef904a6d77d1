import { expect, test } from 'vitest';
import { createFeatureHandles } from '../ports/handles.ts';
import { InteractionPacksAdapter } from './interactionPacksAdapter.ts';

function packs() {
  const seen: string[] = [];
  const pet = { stored: true, stuck: false };
  const adapter = new InteractionPacksAdapter({
    toss: {
      isPetTossEnabled: () => pet.stored,
      storePetTossEnabled(enabled) {
        pet.stored = enabled;
      },
      async cancelPetLift() {
        seen.push('put down');
        if (pet.stuck) throw new Error('stuck in the air');
      },
      publishTossEnabled: (enabled) => seen.push(`published ${enabled}`),
    },
  });
  const { interactionPacks: games } = createFeatureHandles({ interactionPacks: adapter });
  return { adapter, games, seen, pet };
}

test('the switch counts only while the games run', async () => {
  const { adapter, games, seen } = packs();
  expect(() => games.isEnabled()).toThrow('趣味互动运行时不可用');
  expect(() => games.setEnabled(false)).toThrow('趣味互动运行时不可用');
  expect(await games.registrySnapshot()).toMatchObject({ longPressModes: { length: 6 } });
  await adapter.setActive(true);
  await adapter.setReady();
  await games.setEnabled(false);
  expect(games.isEnabled()).toBe(false);
  await games.setEnabled(true);
  await adapter.setActive(false);
  expect(seen).toEqual([
    'published true',
    'put down',
    'published false',
    'published true',
    'put down',
    'published false',
  ]);
});

test('the page learns that lifting is off even when the pet could not be put down', async () => {
  const { adapter, games, seen, pet } = packs();
  await adapter.setActive(true);
  await adapter.setReady();
  pet.stuck = true;
  await expect(games.setEnabled(false)).rejects.toThrow('stuck in the air');
  expect(seen.at(-1)).toBe('published false');
  expect(games.isEnabled()).toBe(false);
});
