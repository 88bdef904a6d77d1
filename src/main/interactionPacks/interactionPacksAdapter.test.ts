import { expect, test } from 'vitest';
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
  return { adapter, seen, pet };
}

test('the switch counts only while the games run', async () => {
  const { adapter, seen } = packs();
  expect(() => adapter.isEnabled()).toThrow('趣味互动运行时不可用');
  await expect(adapter.setEnabled(false)).rejects.toThrow('趣味互动运行时不可用');
  expect(adapter.registrySnapshot().longPressModes).toHaveLength(6);
  await adapter.setActive(true);
  await adapter.setReady();
  await adapter.setEnabled(false);
  expect(adapter.isEnabled()).toBe(false);
  await adapter.setEnabled(true);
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
  const { adapter, seen, pet } = packs();
  await adapter.setActive(true);
  await adapter.setReady();
  pet.stuck = true;
  await expect(adapter.setEnabled(false)).rejects.toThrow('stuck in the air');
  expect(seen.at(-1)).toBe('published false');
  expect(adapter.isEnabled()).toBe(false);
});
