import { expect, test } from 'vitest';
import { longPressModeIds } from '../src/shared/interactionPacks.ts';
import type { Point } from '../src/shell/desktop.ts';
import { reachFor, stateOf, untilAtRest } from './harness/livingPet.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('the hand carries the pet to each edge of the screen and off it again', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const { width, height } = await window.evaluate<{ width: number; height: number }>(
    '({ width: screen.availWidth, height: screen.availHeight })',
  );
  const middle = { x: width / 2, y: height / 2 };
  const edges: [string, Point][] = [
    ['left', { x: 165, y: middle.y }],
    ['top', { x: middle.x, y: 95 }],
    ['right', { x: width - 165, y: middle.y }],
    ['bottom', { x: middle.x, y: height - 135 }],
  ];
  for (const [edge, place] of edges) {
    for (const [target, docked] of [
      [place, edge],
      [middle, 'free'],
    ] as const) {
      await reachFor(pet, window);
      const before = await window.bounds();
      await pet.hand.press();
      await pet.hand.move(target, 250);
      // A user, too, lets go only after the pet has followed.
      await until('the pet to follow', async () => {
        const { x, y } = await window.bounds();
        return x !== before.x || y !== before.y;
      });
      await pet.hand.move({ x: target.x, y: target.y + 1 });
      await pet.hand.release();
      await until(`the pet to be ${docked}`, async () => (await stateOf(window)).dockEdge === docked);
      await untilAtRest(window);
      if (docked === 'free') continue;
      await until('the next click beside the pet to fall through', async () => !(await pet.hand.touchesWindow()));
    }
  }
});

test('each game is played from the press to the end, and the pet is home again', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const home = await window.bounds();
  const played: string[] = [];
  while (played.length < longPressModeIds.length) {
    // Once with the long press of users; the middle button lifts at once.
    const button = played.length === 0 ? 'left' : 'middle';
    const { x, y } = await reachFor(pet, window);
    await pet.hand.press(button);
    const mode = await until('the pet to be lifted', async () => {
      const { longPressMode = 'idle' } = await stateOf(window);
      return longPressMode !== 'idle' && longPressMode;
    });
    played.push(mode);
    if (mode !== 'toss') {
      await pet.hand.move({ x: x - 90, y: y - 60 }, 300);
      await pet.hand.move({ x, y }, 300);
    }
    await pet.hand.release(button);
    await untilAtRest(window);
    expect(await window.bounds(), mode).toEqual(home);
    await until('the pet to take the mouse that rests on it', async () => !(await window.report()).clickThrough);
  }
  expect(played.toSorted()).toEqual([...longPressModeIds].sort());
});

test('the first press after its menu was open takes the pet along', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const { x } = await window.bounds();
  const countWindows = () => pet.hand.countWindows('vantrel-pal');
  const withoutMenu = await countWindows();
  await window.click({ css: '.pet-drag' }, 'right');
  await until('the menu', async () => (await countWindows()) > withoutMenu);
  await pet.hand.key('Escape');
  await until('the menu to close', async () => (await countWindows()) === withoutMenu);
  const place = await reachFor(pet, window);
  await pet.hand.drag(place, { x: 500, y: 400 });
  await untilAtRest(window);
  expect((await window.bounds()).x - x).toBe(500 - place.x);
});

test('a shaken pet reacts, in pictures of its own too, and then is its old self', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const reactions: (string | undefined)[] = [];
  // One of them lies down flat.
  while (!reactions.includes('feign')) {
    const middle = await reachFor(pet, window);
    const y = middle.y - 18;
    await pet.hand.move({ x: middle.x, y });
    await pet.hand.press();
    // Far from the edges, and wide enough that a busy page, which gets only some of the moves, notices each turn.
    const x = pet.screen.width / 2;
    const toAndFro = Array.from({ length: 8 }, (_, turn) => ({ x: x + (turn % 2 ? 80 : -80), y }));
    await until('the pet to react', async () => {
      await pet.hand.follow(toAndFro, 150);
      return (await stateOf(window)).petShakePhase === 'reacting';
    });
    const { shakeReaction } = await window.evaluate<DOMStringMap>(
      `({ ...document.querySelector('.original-pet').dataset })`,
    );
    reactions.push(shakeReaction);
    await pet.hand.release();
    await untilAtRest(window);
    await until('its head to be back under the mouse that rests', () => window.takesMouse());
  }
  // The page reads the pixels of these pictures, which fails when they come from another origin.
  expect(pet.said).not.toContain('SecurityError');
});

test('clicks beside the pet fall through, also when it comes back, and clicks on it do not', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const { x, y, height } = await window.bounds();
  const beside = { x: x + 12, y: y + height - 8 };
  const fallThrough = () => until('the clicks to fall through', async () => !(await pet.hand.touchesWindow()));
  await reachFor(pet, window);
  await pet.hand.move(beside);
  await fallThrough();
  await pet.chooseInTray('Show / Hide Pet');
  await until('the pet to be gone', async () => !(await pet.shows('pet')));
  await pet.chooseInTray('Show / Hide Pet');
  await until('the pet to be back', () => pet.shows('pet'));
  // The window manager puts its frame around the window a moment later.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await fallThrough();
  await reachFor(pet, window);
  await pet.hand.click();
  await untilAtRest(window);
});

test('a pet that was hidden under the pointer sees later that nobody is there', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const behaves = (behavior: string) =>
    until(`the pet to be ${behavior}`, () =>
      window.evaluate(`document.querySelector('.original-pet').dataset.behavior === '${behavior}'`),
    );
  await reachFor(pet, window);
  await behaves('hovered');
  await pet.chooseInTray('Show / Hide Pet');
  await until('the pet to be gone', async () => !(await pet.shows('pet')));
  await pet.hand.move({ x: 20, y: 20 });
  await pet.chooseInTray('Show / Hide Pet');
  await behaves('calm');
  await reachFor(pet, window);
  await behaves('hovered');
});

test('a pet that was hidden in the hand feels every tap when it is back, on its mouth too', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  await reachFor(pet, window);
  await pet.hand.press('middle');
  await until('the pet to be lifted', async () => (await stateOf(window)).petLifted === 'true');
  await pet.chooseInTray('Show / Hide Pet');
  await until('the pet to hide', async () => !(await window.report()).visible);
  await pet.hand.release('middle');
  await pet.chooseInTray('Show / Hide Pet');
  await untilAtRest(window);
  const spoken = () => window.evaluate<string>(`document.querySelector('.bubble-text')?.textContent ?? ''`);
  for (const part of ['.pet-drag', '.pet-mouth']) {
    const before = await spoken();
    await reachFor(pet, window);
    const { x, y, width, height } = await window.see({ css: part });
    await pet.hand.move({ x: x + width / 2, y: y + height / 2 });
    await pet.hand.click();
    await until('the pet to answer', async () => ![before, ''].includes(await spoken()), { patience: 5000 });
  }
});
