import { expect, test } from 'vitest';
import { startPet } from './harness/pet.ts';
import { until } from './harness/until.ts';

test('the pet looks at the pointer, notices the hand on it and feels a poke', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const life = () =>
    window.evaluate<{ behavior: string; looksRight: number }>(`(() => {
      const { dataset, style } = document.querySelector('.original-pet');
      return { behavior: dataset.behavior, looksRight: Math.sign(Number.parseFloat(style.getPropertyValue('--look-x'))) };
    })()`);
  const untilIt = (does: string) => until(`the pet to be ${does}`, async () => (await life()).behavior === does);

  const { x, y, width } = await window.see({ css: '.pet-drag' });
  for (const [side, looksRight] of [
    [x - 40, -1],
    [x + width + 40, 1],
  ] as const) {
    await pet.hand.move({ x: side, y });
    await until('the pet to look there', async () => (await life()).looksRight === looksRight);
  }
  expect(await life()).toMatchObject({ behavior: 'calm' });
  await window.pointAt({ css: '.pet-drag' });
  await untilIt('hovered');
  const poked = untilIt('poked');
  await pet.hand.click();
  await poked;
  await untilIt('hovered');
});
