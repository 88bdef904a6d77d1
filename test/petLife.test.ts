import { expect, test } from 'vitest';
import { startPet } from './harness/startPet.ts';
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

  // The page gets few events of a moving pointer, but always its last position.
  await window.evaluate(`void (window.strokes = [],
    addEventListener('pointermove', ({ screenX }) => strokes.push(screenX)))`);
  const started = Date.now();
  const [middle, down] = [Math.round(x + width / 2), y + width / 2];
  await pet.hand.follow(
    [30, -30, 20].map((aside) => ({ x: middle + aside, y: down })),
    500,
  );
  const strokes = await until('the hand to rest', async () => {
    const felt = await window.evaluate<number[]>('strokes');
    return felt.at(-1) === middle + 20 && felt;
  });
  expect(strokes.length).toBeLessThan((Date.now() - started) / 50);

  // This lasts for half a second, which a busy machine can miss.
  await window.evaluate(`void new MutationObserver(([{ target }]) => {
    window.wasPoked ||= target.dataset.behavior === 'poked';
  }).observe(document.querySelector('.original-pet'), { attributeFilter: ['data-behavior'] })`);
  await pet.hand.click();
  await until('the pet to be poked', () => window.evaluate<boolean>('window.wasPoked'));
  await untilIt('hovered');
});
