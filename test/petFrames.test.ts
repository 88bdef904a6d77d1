import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { boxOf, film } from './harness/film.ts';
import { reachFor, untilAtRest } from './harness/livingPet.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

const colours = { pet: [0, 255, 0], words: [255, 0, 0], mark: [0, 0, 255] };
const side = 155;
/** Height at the top of the pet that its bubble covers. */
const head = 20;
const markSide = 8;
/** Width of the part that a docked pet hides from a hand on it. */
const hidden = 10;

/**
 * Draws the pet and its bubble as plain boxes for `boxOf`, and records each size of the bubble. The pet's box stands
 * still. A mark beside it moves as the pet does: seen in two places at once, it gets larger.
 */
const simplify = `(() => {
  const style = document.createElement('style');
  style.textContent = \`
    .pet-view { background: rgb(${colours.pet}); clip-path: inset(${head}px 0 0 -60px); }
    .pet-figure::before { content: ''; position: absolute; left: -60px; top: ${head}px; visibility: visible; }
    .pet-figure::before { width: ${markSide}px; height: ${markSide}px; background: rgb(${colours.mark}); }
    .bubble { border: 0 !important; border-radius: 0 !important; background: rgb(${colours.words}) !important; }
    .bubble { box-shadow: none !important; }
    .pet-view *, .bubble *, .bubble::after { visibility: hidden !important; }
  \`;
  document.head.append(style);
  window.sizes = [];
  const sizing = new ResizeObserver((changes) => {
    for (const { target } of changes) sizes.push([target.offsetWidth, target.offsetHeight]);
  });
  const observe = () => document.querySelectorAll('.bubble').forEach((words) => sizing.observe(words));
  new MutationObserver(observe).observe(document.body, { subtree: true, childList: true });
})()`;

const rounds = 3;
/** One frame at 60 Hz. A compositor may show the pet at two places for that long while it moves. */
const tolerableMs = 17;

test('in every frame there is one whole pet, and its words are there as a whole or not at all', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const { width } = pet.screen;
  await window.evaluate(simplify);

  const spoken = () => window.evaluate<string>(`document.querySelector('.bubble-text')?.textContent ?? ''`);
  const tap = async () => {
    const before = await spoken();
    await window.click({ css: '.pet-drag' });
    await until('the pet to answer', async () => ![before, ''].includes(await spoken()));
    await sleep(600);
  };
  const drag = async (x: number, y: number) => {
    await reachFor(pet, window);
    await pet.hand.press();
    await pet.hand.move({ x, y }, 300);
    await pet.hand.release();
    await untilAtRest(window);
    await sleep(600);
  };

  const faults: unknown[] = [];
  const watch = async (doing: string, action: () => Promise<unknown>) => {
    const frames = await film(
      pet.screen,
      (picture) => ({
        body: boxOf(picture, colours.pet),
        words: boxOf(picture, colours.words),
        mark: boxOf(picture, colours.mark),
      }),
      action,
    );
    const sizes = await window.evaluate<[number, number][]>('sizes');
    let twiceSince = Infinity;
    for (const { seen, since, ms } of frames) {
      const { body, words, mark } = seen;
      const isBodyTwice = body && (body.width > side || body.height > side - head);
      const isMarkTwice = mark && Math.max(mark.width, mark.height) > markSide + 2;
      twiceSince = isBodyTwice || isMarkTwice ? Math.min(twiceSince, since) : Infinity;
      const twiceMs = since + ms - twiceSince;
      if (twiceMs > tolerableMs) faults.push({ doing, twiceMs, body, mark });
      // Docked, a part of it is beyond the edge of the screen, and comes a moment after the rest when it is pulled off.
      const isWide = body && (body.width === side || body.width === side - hidden || body.x + body.width === width);
      const isOne = isWide && body.height === side - head;
      // A side between two pixels has a mixed colour, which is not found.
      const areWhole = sizes.some(([x, y]) => words && Math.abs(words.width - x) < 3 && Math.abs(words.height - y) < 3);
      if (ms > tolerableMs && !(isOne && (areWhole || !words))) faults.push({ doing, ms, body, words });
    }
  };

  for (let round = 0; round < rounds; round++) {
    await watch('tap', tap);
    await watch('drag', () => drag(300 + 90 * round, 580));
    await watch('tap again', tap);
    await watch('dock', () => drag(width - 83, 450));
    await watch('come off the edge', () => drag(700, 580));
  }
  expect(faults).toEqual([]);
});
