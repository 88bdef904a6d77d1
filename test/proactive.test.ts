import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { petWindowSizes } from '../src/shared/characterPlace.ts';
import { startFakeProvider } from './fakes/provider.ts';
import type { AppWindow } from './harness/appWindow.ts';
import { filesWith } from './harness/filesWith.ts';
import { say } from './harness/livingPet.ts';
import { OtherTime } from './harness/otherTime.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

/** Waits until the pet speaks of its own accord, and returns the text. */
const hear = (page: AppWindow) =>
  until('the pet to speak first', () =>
    page.evaluate<string | null>(
      `document.querySelector('[data-bubble-kind^="proactive"] .bubble-scroll')?.textContent ?? null`,
    ),
  );

test('a line comes in the morning and is liked, a check-in follows and is answered in the chat', async () => {
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  provider.reply = ({ body }) => (body.stream ? { text: ['Hello!'] } : { body: '{"choices":[]}' });
  const time = new OtherTime(1, '07:05');
  const everyProvider = join(import.meta.dirname, 'fakes/everyProvider.ts');
  const pet = await startPet({
    environment: {
      ...time.environment,
      NODE_OPTIONS: `${time.environment.NODE_OPTIONS} --import ${everyProvider}`,
      VANTREL_TEST_PROVIDER_URL: provider.url,
    },
  });
  const page = await pet.window('pet');
  const settings = await pet.openSettings();
  await settings.evaluate(`api.testAndActivateProvider({ id: 'glm', apiKey: 'sk-any' })`);

  time.set(1, '08:00');
  const line = await hear(page);
  await page.click('Like');
  await page.see('Liked');
  expect(filesWith('"like"', pet.screen.userData)).toHaveLength(1);
  await page.click('Undo');
  await page.click('Got it');
  await page.miss(line);

  time.set(1, '08:30');
  const checkIn = await hear(page);
  expect(checkIn).not.toBe(line);
  await page.see('You can reply if you feel like it.');
  await say(pet, page, 'Good idea!');
  await page.see('Hello!');
  // In a release with a server for texts, the pet has asked for those too.
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).toContain(JSON.stringify(checkIn).slice(1, -1));
});

test('nothing comes to a pet that is busy, and a hidden one comes back for a check-in without taking the keyboard', async () => {
  const time = new OtherTime(1, '07:05');
  const pet = await startPet({ environment: time.environment });
  const page = await pet.window('pet');
  const hasSpoken = () => filesWith('proactivePrompt.emitted', pet.screen.userData).length > 0;
  /** Moves the clock to a slot, and then past the time in which the pet would still make up for it. */
  const pass = async (slot: string, after: string) => {
    time.set(1, slot);
    await pause(3000);
    time.set(1, after);
    await pause(500);
    expect(hasSpoken()).toBe(false);
  };

  const { x, y } = await page.see({ css: '.pet-drag' });
  await page.pointAt({ css: '.pet-drag' });
  await pet.hand.press();
  await pet.hand.move({ x: x - 200, y: y - 100 });
  await pass('08:00', '08:20');
  await pet.hand.release();

  await page.click({ css: '.dock-launcher' });
  await page.fill({ css: '.dock input' }, 'Dear');
  await pass('08:30', '08:50');
  await pet.hand.key('Escape');
  await page.miss({ css: '.dock input' });

  const settings = await pet.openSettings();
  await pet.chooseInTray('Show / Hide Pet');
  await until('the pet to be gone', async () => !(await page.report()).visible);
  await settings.click('Daily Check-ins');
  time.set(1, '09:00');
  await hear(page);
  // A check-in on a hidden pet does not ask for a reply.
  await page.see('Got it');
  await page.miss('You can reply if you feel like it.');
  expect(hasSpoken()).toBe(true);
  expect([(await page.report()).visible, (await settings.report()).focused]).toEqual([true, true]);
});

test('every tap is answered with new words until all were said, also over a restart', async () => {
  const pet = await startPet();
  const heard = new Set<string>();
  /** The pointer is placed once: the pet must not move while its window grows and shrinks. */
  const tapTwelveTimes = async () => {
    const page = await pet.window('pet');
    await page.pointAt({ css: '.pet-drag' });
    for (const end = heard.size + 12; heard.size < end; ) {
      // Two quick taps would start a game.
      await pause(700);
      await until('the pet to take the mouse', () => page.takesMouse());
      await pet.hand.click();
      const words = await until('new words', async () => {
        const said = await page.evaluate<string | null>(
          `document.querySelector('[data-bubble-kind="tap"] .bubble-scroll')?.textContent ?? null`,
        );
        return said !== null && !heard.has(said) && said;
      });
      heard.add(words);
      await until('room for them', async () => (await page.bounds()).height > petWindowSizes.compact.height);
    }
  };
  await tapTwelveTimes();
  await pet.quit();
  await pet.start();
  await pet.hush();
  await tapTwelveTimes();
  expect(heard.size).toBe(24);
});
