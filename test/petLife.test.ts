import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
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

  // It is told seldom of a hand that strokes it, and always where that comes to rest.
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

  const poked = untilIt('poked');
  await pet.hand.click();
  await poked;
  await untilIt('hovered');
});

test.each([1, 2])('a quiet pet moves without its page, and looks the same (%i pixels a point)', async (scale) => {
  const pet = await startPet({ environment: { GDK_SCALE: String(scale) } });
  const window = await pet.window('pet');
  await pet.hand.move({ x: 1, y: 1 });
  await window.evaluate(`(() => {
    // Its eyes would follow the pointer until the first gesture, and rest from then on.
    dispatchEvent(new Event('blur'));
    const count = (changes) => { window.changes += changes.length; };
    new MutationObserver(count).observe(document.body, { subtree: true, attributes: true, childList: true });
  })()`);
  const { y: top, height: rows } = await window.bounds();
  const row = 3 * pet.screen.width * scale;
  const pictures = new Set<string>();
  let moves = 0;
  let calmSeconds = 0;
  const hasMovedAlone = async () => {
    await window.evaluate('void (window.changes = 0)');
    const seen = new Set<string>();
    for (const end = Date.now() + 1000; Date.now() < end; await sleep(15)) {
      const { pixels } = await pet.screen.look();
      const around = pixels.subarray(row * top, row * (top + rows));
      seen.add(createHash('sha1').update(around).digest('hex'));
    }
    const isCalm = await window.evaluate(`document.querySelector('.original-pet').dataset.behavior === 'calm'`);
    calmSeconds = isCalm ? calmSeconds + 1 : 0;
    // Now and then it stirs too, and the end of that is seen a moment longer.
    if (calmSeconds < 3) return false;
    for (const picture of seen) pictures.add(picture);
    if (seen.size > 1 && (await window.evaluate('changes')) === 0) moves++;
    return moves === 2;
  };
  // On a busy machine it takes several breaths until there is a true picture of each drawing.
  await until('the pet to move by itself', hasMovedAlone, { patience: 200_000 });
  // It rests, it blinks, and a breath has four.
  expect(pictures.size).toBeLessThan(9);

  const { x, y, width, height } = await window.see({ css: '.pet-drag' });
  const start = pet.screen.width * Math.round(scale * (y + 0.6 * height)) + scale * Math.round(x);
  const stirs = () => window.evaluate<boolean>(`document.querySelector('.pet-ambient-motion[hidden]') !== null`);
  const poses = new Set<string>();
  const hasStirred = async () => {
    const wasStirring = await stirs();
    const { pixels } = await pet.screen.look();
    const across = pixels.subarray(3 * start, 3 * (start + scale * Math.round(width)));
    // Where the screen looks like its corner there is no pet.
    expect(across.some((part, index) => part !== pixels[index % 3])).toBe(true);
    if (wasStirring && (await stirs())) poses.add(createHash('sha1').update(across).digest('hex'));
    return poses.size > 3;
  };
  // On a busy machine little is seen of each gesture, and some are shown by the page.
  await until('the desktop to show gestures', hasStirred, { patience: 150_000, pause: 15 });
});
