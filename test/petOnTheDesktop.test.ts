import { expect, test } from 'vitest';
import { startPet } from './harness/pet.ts';

test('the pet comes to the desktop, and goes home in order', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const { bounds } = await window.report();
  expect(bounds).toMatchObject({ width: 320, height: 220 });
  expect(await pet.quit()).toBe(0);
  await pet.start();
  expect(await (await pet.window('pet')).bounds()).toEqual(bounds);
});
