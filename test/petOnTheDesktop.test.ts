import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { programsOf } from './harness/programsOf.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('the pet comes to the desktop, and goes home in order', async () => {
  // Some Wayland sessions set this for all programs. The pet needs X11 all the same.
  const pet = await startPet({ environment: { GDK_BACKEND: 'wayland' } });
  const window = await pet.window('pet');
  const { bounds } = await window.report();
  expect(bounds).toMatchObject({ width: 320, height: 220 });
  expect(await pet.quit()).toBe(0);
  await pet.start();
  await pet.hush();
  expect(await (await pet.window('pet')).bounds()).toEqual(bounds);
});

test('nothing of the pet lives on when its main process is killed', async () => {
  const pet = await startPet();
  const others = () => programsOf(pet, /^(gjs|WebKit)/);
  expect(others().length).toBeGreaterThan(2);
  await pet.end();
  await until('everything to end', () => !others().length);
});

test('a pet whose pages die comes back, and takes nothing with it', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const host = programsOf(pet, /^gjs/);
  // Killed in the middle of an animation.
  await window.evaluate(`void (function draw() {
    document.body.style.paddingLeft = (performance.now() % 50) + 'px';
    requestAnimationFrame(draw);
  })()`);
  for (const page of programsOf(pet, /^WebKitWeb/)) process.kill(Number(page), 'SIGKILL');
  const isBack = '!document.body.style.paddingLeft && document.querySelector(".pet-root") !== null';
  await until('the pet to come back', () => window.evaluate(isBack).catch(() => false));
  await until('both pages', () => programsOf(pet, /^WebKitWeb/).length === 2);
  expect(programsOf(pet, /^gjs/)).toEqual(host);
});

test('a game on the whole screen is over when the desktop under it dies, or when its page hangs', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const home = await window.bounds();
  const isHome = async () => isDeepStrictEqual(await window.bounds(), home);
  const play = `(async () => {
    await api.beginPetTossLift({ mode: 'burrow' });
    api.setIgnoreMouse(false);
  })()`;
  await window.evaluate(play);
  await until('the stage', async () => !(await isHome()));
  await window.evaluate('void setTimeout(() => { for (const end = Date.now() + 12_000; Date.now() < end; ); }, 200)');
  await until('the pet to be home while its page hangs', async () => {
    await pet.hand.move({ x: 300, y: 300 });
    await pet.hand.click();
    return isHome();
  });

  await window.evaluate(play);
  await until('the stage', async () => !(await isHome()));
  for (const host of programsOf(pet, /^gjs/)) process.kill(Number(host), 'SIGKILL');
  await until('the pet to speak again', async () => (await window.bounds()).height === 440);
  await pet.hush();
  expect(await window.bounds()).toEqual(home);
});

test('in a Wayland session, which hides the pointer, what the pet says can be clicked at any time', async () => {
  const pet = await startPet({ speaks: true, environment: { WAYLAND_DISPLAY: 'wayland-0' } });
  const window = await pet.window('pet');
  const { x, y, width, height } = await window.see({ css: '.bubble-close' });
  // Once the window has its input region, a busy page must not be needed for a click.
  await sleep(3000);
  await window.evaluate('void setTimeout(() => { for (const end = Date.now() + 3000; Date.now() < end; ); })');
  await sleep(200);
  await pet.hand.move({ x: x + width / 2, y: y + height / 2 });
  expect(await pet.hand.touchesWindow()).toBe(true);
  await pet.hand.click();
  await window.miss({ css: '.bubble-close' });
  const bounds = await window.bounds();
  await pet.hand.move({ x: bounds.x + 5, y: bounds.y + 5 });
  await until('clicks to fall beside the pet', async () => !(await pet.hand.touchesWindow()));
});

test('nothing is seen round the pet, also where it takes files', async () => {
  const pet = await startPet();
  const { x, y } = await (await pet.window('pet')).bounds();
  await pet.window('pet-drop');
  const { width, pixels } = await pet.screen.look();
  const rowAbove = pixels.subarray(3 * ((y + 38) * width + x), 3 * ((y + 38) * width + x + 140));
  expect(new Set(rowAbove).size).toBe(1);
});

test.each([1, 1.5, 2])('what moves on the transparent window leaves nothing behind (%f)', async (scale) => {
  const pet = await startPet({ density: scale });
  const window = await pet.window('pet');
  const { x, y } = await window.bounds();
  const painted = async (column: number) => {
    const { width, pixels } = await pet.screen.look();
    const start = 3 * scale * ((y + 10) * width + x + column);
    return [...pixels.subarray(start, start + 3)];
  };
  const becomes = (column: number, colour: number[]) =>
    until(`column ${column} to be ${colour}`, async () => isDeepStrictEqual(await painted(column), colour));
  const clear = await painted(10);
  const red = [255, 0, 0];
  await window.evaluate(`(() => {
    window.box = document.createElement('div');
    box.style.cssText = 'position:fixed;left:0;top:0;width:40px;height:20px;background:#f00';
    document.body.append(box);
  })()`);
  await becomes(10, red);
  await window.evaluate(`void (box.style.left = '270px')`);
  await becomes(290, red);
  await becomes(10, clear);
});
