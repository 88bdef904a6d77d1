import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { say } from './harness/livingPet.ts';
import { OtherTime } from './harness/otherTime.ts';
import { programsOf } from './harness/programsOf.ts';
import { type PetOptions, startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

async function startTired(options: PetOptions = {}) {
  const pet = await startPet(options);
  // The first key of a new keyboard makes the desktop bind its shortcuts again, and it would miss this one.
  await pet.hand.key('Shift_L');
  /** Waits first: the shortcut is ignored for a moment after the last one. */
  const pressKeys = async () => {
    await sleep(700);
    await pet.hand.key('ctrl+alt+l');
  };
  const rest = async () => {
    await pressKeys();
    const screen = await pet.window('rest-screen');
    await screen.see('Exit rest screen');
    return screen;
  };
  const isOver = () => until('the rest screen to go', async () => !(await pet.shows('rest-screen')));
  return { pet, pressKeys, rest, isOver };
}

test('the keys lay it over whatever fills the screen, and who had the keyboard has it again afterwards', async () => {
  const { pet, pressKeys, rest, isOver } = await startTired();
  const work = spawn('gjs', [join(import.meta.dirname, 'fakes/somebodysWork.js')], { env: pet.screen.environment });
  onTestFinished(() => void work.kill());
  await pet.hand.takeUp("^Somebody's work$");
  const worker = await pet.hand.heldWindow();
  const isBackAtWork = async () => {
    await isOver();
    await pet.window('pet');
    await until('the keyboard to be back', async () => (await pet.hand.heldWindow()) === worker);
  };

  await rest();
  await pressKeys();
  // Marco hands the keyboard to nobody when a window goes while a shortcut is still held.
  if (programsOf(pet, /^marco/).length) await isOver();
  else await isBackAtWork();

  // Ended by the button, with the keyboard and then with the mouse.
  const screen = await rest();
  await until('the rest screen to have the keyboard', async () => (await screen.report()).focused);
  await pet.hand.key('Escape', 'Tab');
  await until('the button to be reached', () => screen.evaluate(`document.activeElement.tagName === 'BUTTON'`));
  await pet.hand.key('Return');
  await isBackAtWork();
  await pet.chooseInTray('Companion Rest Screen');
  await (await pet.window('rest-screen')).click('Exit rest screen');
  await isBackAtWork();
});

test('a locked screen, a page that dies, another display and a quit leave the pet as it was', async () => {
  const { pet, pressKeys, rest, isOver } = await startTired();
  const others = programsOf(pet, /^WebKitWeb/);
  const screen = await rest();
  // While a display changes, the window can have a width of 0 for a moment.
  await screen.evaluate(`(async () => {
    const resize = (innerWidth) => {
      Object.defineProperty(window, 'innerWidth', { value: innerWidth, configurable: true });
      dispatchEvent(new Event('resize'));
      return new Promise((pass) => setTimeout(pass, 300));
    };
    const { innerWidth } = window;
    await resize(0);
    await resize(innerWidth);
  })()`);
  await pet.emit('lock-screen');
  await until('nothing to be shown', async () => !(await screen.report()).visible);
  await pet.emit('unlock-screen');
  await until('the rest screen again', async () => (await screen.report()).visible);
  for (const page of programsOf(pet, /^WebKitWeb/)) if (!others.includes(page)) process.kill(Number(page), 'SIGKILL');
  await isOver();
  await pet.window('pet');

  await rest();
  await pet.screen.resize({ width: 800, height: 600 });
  await isOver();
  await pet.window('pet');

  await pet.chooseInTray('Show / Hide Pet');
  await rest();
  await pressKeys();
  await isOver();
  expect(await pet.shows('pet')).toBe(false);
  await rest();
  expect(await pet.quit()).toBe(0);
  await pet.start();
  expect(await pet.shows('rest-screen')).toBe(false);
});

test('a reminder that falls due during the break is seen after it', async () => {
  const time = new OtherTime();
  const { pet, pressKeys, rest } = await startTired({ environment: time.environment });
  const page = await pet.window('pet');
  await say(pet, page, 'remind me in 30 minutes to stretch');
  await page.click('Create reminder');
  await page.click('Done');

  const screen = await rest();
  // Moves the page to the next scene: the last one must free its canvas.
  await screen.evaluate(`(() => {
    const now = Date.now;
    Date.now = () => now() + 105_000;
    window.sky = document.querySelector('canvas');
  })()`);
  await until('the walk to be given back', () => screen.evaluate(`sky.width === 0 && !sky.isConnected`));
  time.pass(31 * 60_000);
  await until('the reminder', () => page.evaluate(`document.body.textContent.includes('Remind me in 10 min')`));
  expect(await pet.shows('pet')).toBe(false);
  await pressKeys();
  await (await pet.window('pet')).click('Remind me in 10 min');
});
