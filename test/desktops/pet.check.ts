import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, onTestFinished, test } from 'vitest';
import type { Point } from '../../src/shell/desktop.ts';
import type { Target } from '../harness/appWindow.ts';
import { reachFor } from '../harness/livingPet.ts';
import { type PetOptions, startPet } from '../harness/startPet.ts';
import { until } from '../harness/until.ts';
import {
  canGoWithoutCompositor,
  canScale,
  desktop,
  type Picture,
  RealScreen,
  readPicture,
  shortcutWorks,
} from './realScreen.ts';
import { spreadSheet } from './sheet.ts';

async function startHere(compositor = 'with', options: PetOptions = {}) {
  const screen = new RealScreen();
  await screen.setCompositor(compositor === 'with');
  const pet = await startPet({ screen, ...options });
  const window = await pet.window('pet');
  // MATE measures the display, and enlarges everything a little.
  pet.hand.density = await window.evaluate<number>('devicePixelRatio');
  const body = await window.see({ css: '.pet-drag' });
  const middle = { x: body.x + body.width / 2, y: body.y + body.height / 2 };
  const { x, y, width } = await window.bounds();
  /** Places in the pet's window where nothing is drawn. */
  const beside = [x + 4, x + width - 4].map((side) => ({ x: side, y: y + 4 }));
  return { pet, screen, window, middle, beside };
}

const colourAt = async (screen: RealScreen, places: Point[], density: number) => {
  const { width, pixels } = await screen.look();
  return places.map(({ x, y }) => {
    const start = (Math.round(y * density) * width + Math.round(x * density)) * 3;
    return [...pixels.subarray(start, start + 3)].join();
  });
};

describe.each(canGoWithoutCompositor ? ['with', 'without'] : ['with'])('%s a compositor', (compositor) => {
  test('it is seen with nothing around it, goes when it is hidden, and comes back', async () => {
    const { pet, screen, middle, beside } = await startHere(compositor);
    await spreadSheet(pet);
    const look = () => colourAt(screen, [middle, ...beside], pet.hand.density);
    await screen.keep(`pet ${compositor} compositor`);
    const [body, ...around] = await look();
    await pet.chooseInTray('Show / Hide Pet');
    await until('it to go', async () => (await look())[0] !== body);
    const [ground, ...groundAround] = await look();
    expect(around).toEqual(groundAround);
    await pet.chooseInTray('Show / Hide Pet');
    await until('it to come back', async () => (await look())[0] !== ground);
  });

  test('what it says can be read and answered', async () => {
    const { screen, window } = await startHere(compositor, { speaks: true });
    await window.see('Look around first');
    // They fade in.
    await sleep(500);
    await screen.keep(`words ${compositor} compositor`);
    await window.click('Look around first');
    await window.miss('Look around first');
  });

  test('a file that is dropped on it is filed away', async () => {
    const { pet, screen, window, middle, beside } = await startHere(compositor);
    const file = join(screen.home, 'Desktop/letter.txt');
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, 'Dear pet');
    const heard = await spreadSheet(pet, file);
    const from = { x: beside[0]!.x - 200, y: middle.y };
    await pet.hand.move(from);
    await pet.hand.press();
    await pet.hand.move({ x: from.x + 40, y: from.y });
    await pet.hand.move(middle, 500);
    await until('it to hold out for the file', () =>
      window.evaluate(`document.body.textContent.includes('Release to file this')`),
    );
    await screen.keep('file');
    await pet.hand.release();
    await until('an answer', () => heard('taken') + heard('refused') > 0);
    expect(heard('refused')).toBe(0);
    await until('the file to be put away', () => !existsSync(file));
  });
});

test.runIf(canScale)('it is seen whole when the scale of the display changes', async () => {
  const { pet, screen, window } = await startHere();
  /** The colour of its head, on the right. */
  const look = async (scale: number) => {
    const { x, y, width, height } = await window.see({ css: '.pet-drag' });
    return (await colourAt(screen, [{ x: x + 0.6 * width, y: y + 0.35 * height }], scale * pet.hand.density))[0];
  };
  const head = await look(1);
  onTestFinished(() => screen.setScale(1));
  for (const scale of [2, 1]) {
    await screen.setScale(scale);
    await until(`the pet at ${scale}`, async () => (await look(scale)) === head);
    // The panels follow later.
    await sleep(1500);
    await screen.keep(`scale-${scale}`);
  }
});

test('a click on it is for it, and one beside it for what lies there, at once', async () => {
  const { pet, middle, beside } = await startHere();
  const heard = await spreadSheet(pet);
  for (const place of beside) {
    const before = heard('pressed');
    await pet.hand.move(middle);
    await sleep(500);
    await pet.hand.click();
    await sleep(500);
    expect(heard('pressed')).toBe(before);
    await pet.hand.move(place);
    await sleep(500);
    await pet.hand.click();
    await until('the click beside it', () => heard('pressed') > before, { patience: 3000 });
  }
});

test('it can be clicked while it asks about a reminder, and so can its questions', async () => {
  const environment = { VANTREL_E2E_LOCAL_PROVIDER_URL: 'http://127.0.0.1:9' };
  const { window } = await startHere('with', { environment });
  const click = async (target: Target) => {
    await window.pointAt(target);
    // GNOME notices a moment later than the pet who is to get the click.
    await sleep(500);
    await window.click(target);
  };
  await click({ css: '.dock-launcher' });
  // Not every hand can type here.
  await window.evaluate(`document.execCommand('insertText', false, 'remind me in 10 minutes to drink')`);
  await click({ css: '.dock-send' });
  await window.see('Cancel');
  await click({ css: '.pet-drag' });
  await click('Cancel');
  await window.miss('Cancel');
});

/** How different two pictures are in their first and last rows, where panels would be: 0 to 1. */
function differenceAtEdges(one: Picture, other: Picture): number {
  if (one.width !== other.width || one.height !== other.height) return 1;
  const length = one.width * 3 * 20;
  const isOther = (byte: number, index: number, of: Picture) => Math.abs(byte - (of.pixels[index] ?? 0)) > 8;
  const top = one.pixels.subarray(0, length).filter((byte, index) => isOther(byte, index, other));
  const end = one.pixels.length - length;
  const bottom = one.pixels.subarray(end).filter((byte, index) => isOther(byte, end + index, other));
  return (top.length + bottom.length) / length / 2;
}

test('the rest screen covers all of the screen, its button ends it, and who had the keyboard has it again', async () => {
  const { pet, screen, window } = await startHere();
  await spreadSheet(pet);
  await pet.chooseInTray('Companion Rest Screen');
  const rest = await pet.window('rest-screen');
  await rest.see('Exit rest screen');
  await until('the scene to have faded in', () =>
    rest.evaluate(`document.querySelector('.rest-scene').getAnimations().every((one) => one.playState === 'finished')`),
  );
  const page = join(screen.folder, 'page.png');
  await until('the page on all of the screen', async () => {
    await rest.savePicture(page);
    return differenceAtEdges(await readPicture(page), await screen.look()) < 0.02;
  });
  await screen.keep('rest');
  await rest.click('Exit rest screen');
  await until('it to end', async () => !(await pet.shows('rest-screen')));
  await until('the pet to be back', () => pet.shows('pet'));
  await sleep(1000);
  expect((await window.report()).focused).toBe(false);
});

// Marco prefers the topmost one, which is the pet.
test.runIf(desktop === 'mate')('when a window closes, the one below it gets the keyboard', async () => {
  const { pet, window } = await startHere();
  await spreadSheet(pet);
  const settings = await pet.openSettings();
  await until('the settings to have the keyboard', async () => (await settings.report()).focused);
  await pet.hand.key('alt+F4');
  await until('them to close', async () => !(await pet.shows('settings')));
  await sleep(1000);
  expect((await window.report()).focused).toBe(false);
  await pet.hand.key('alt+F4');
  await sleep(1000);
  expect(await pet.shows('pet')).toBe(true);
});

test.runIf(desktop === 'mate')('it is on all workspaces also after a click on it', async () => {
  const { pet, middle } = await startHere();
  const count = () => pet.hand.countWindows('vantrel-pal');
  const all = await count();
  await pet.hand.move(middle);
  await sleep(500);
  await pet.hand.click();
  await sleep(500);
  onTestFinished(() => pet.hand.goToWorkspace(0));
  await pet.hand.goToWorkspace(1);
  await sleep(1000);
  expect(await count()).toBe(all);
});

const shortcutHints = {
  always: 'The shortcut works everywhere, also while the app is in the background.',
  sometimes: 'Ctrl + Alt + L does not always work on this desktop.',
  never: 'Another program already uses Ctrl + Alt + L.',
};

test('the settings say when its keys work, and elsewhere or without an icon there is another way', async () => {
  const { pet, screen, window } = await startHere();
  const choose = async (label: string) => {
    await reachFor(pet, window);
    await pet.hand.click('right');
    await pet.chooseInMenu(label);
  };
  await pet.chooseInTray('Settings…');
  const settings = await pet.window('settings');
  await settings.click('Preferences');
  await settings.see(shortcutHints[shortcutWorks]);
  // What comes below it, so that all of it is in the picture.
  await settings.see('🌐 Language');
  await sleep(500);
  await screen.keep('shortcut');
  if (shortcutWorks === 'always') await pet.hand.key('ctrl+alt+l');
  else await choose('Companion Rest Screen');
  const rest = await pet.window('rest-screen');
  if (shortcutWorks === 'never') {
    await rest.see('The shortcut belongs to another program, so use this button');
    await rest.click('Exit rest screen');
  } else {
    await rest.see('Ctrl+Alt+L');
    // Until then, a second press counts as the same.
    await sleep(1000);
    await pet.hand.key('ctrl+alt+l');
  }
  await until('it to end', async () => !(await pet.shows('rest-screen')));
  await choose('Hide Pet');
  await sleep(1500);
  await screen.keep('hiding');
  if (await pet.shows('pet')) await pet.hand.key('Return');
  await until('it to go', async () => !(await pet.shows('pet')));
});
