import { expect, test } from 'vitest';
import { reachFor, say, stateOf, untilAtRest } from './harness/livingPet.ts';
import { OtherTime } from './harness/otherTime.ts';
import { turn } from './harness/pluginCenter.ts';
import { type Pet, startChattyPet, startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

const openCenter = (pet: Pet) => pet.openSettings('Plugin Center', 'Built-in Features');

/** Starts a pet with a movable clock and a fake model provider. */
async function startChatty() {
  const time = new OtherTime();
  return { time, ...(await startChattyPet({ environment: time.environment })) };
}

const launcher = { css: '.dock-launcher' };

test('chat that is off is gone from every window and reminders still come; on again, it is back in the open ones', async () => {
  const { pet, time, provider, ...windows } = await startChatty();
  let { page } = windows;
  await page.see(launcher);
  let settings = await openCenter(pet);
  // The WeChat plugin depends on the chat.
  await settings.see('Another running plugin depends on this feature. Remove that dependency before disabling it.');
  await turn(settings, 'off', 'WeChat Experiment');
  await settings.miss('WeChat Chat');
  await turn(settings, 'off', 'Conversation Center');
  await page.miss(launcher);

  expect(await pet.quit()).toBe(0);
  await pet.start();
  await pet.hush();
  page = await pet.window('pet');
  await page.miss(launcher);
  settings = await openCenter(pet);
  await settings.click('My Reminders');
  await settings.click('Add reminder');
  await settings.fill({ css: '[name="text"]' }, 'Water the plants');
  await settings.click('Create reminder');
  await settings.miss('Create reminder');
  time.pass(31 * 60_000);
  await page.see('Water the plants');
  await settings.click('Plugin Center');
  await settings.click('Built-in Features');
  await turn(settings, 'off', 'Personal Reminders');
  await page.miss('Water the plants');
  await turn(settings, 'on', 'Personal Reminders');
  await page.click('Done');

  // The tray item stays, and opens the plugin center instead.
  await pet.chooseInTray('Conversation Center…');
  await settings.see('Built-in Features');
  await settings.click('Chat & History');
  await settings.see('Chat is off');
  await settings.click('Open Plugin Center');
  await settings.click('Built-in Features');
  await turn(settings, 'on', 'Conversation Center');
  await settings.click('Chat & History');
  await settings.see('Local Chat History');
  provider.reply = { text: ['Here I am'] };
  await say(pet, page, 'Hello?');
  await page.see('Here I am');
});

test('without reminders and check-ins the pet chats and answers taps, and reminds again when asked to', async () => {
  const { pet, page, provider } = await startChatty();
  const settings = await openCenter(pet);
  await turn(settings, 'off', 'Personal Reminders');
  await turn(settings, 'off', 'Proactive Companion');
  await settings.miss('My Reminders');
  await settings.miss('Daily Check-ins');

  const wish = 'remind me in 30 minutes to rest';
  provider.reply = { text: ['I would love to'] };
  await say(pet, page, wish);
  await page.see('I would love to');
  expect(provider.requests.at(-1)?.body.messages.at(-1)?.content).toBe(wish);
  await page.click({ css: '.bubble-close' });
  await page.miss('I would love to');
  // While the chat field is open, a tap only closes it. It folds by itself soon after a message.
  await page.see(launcher);
  await page.click({ css: '.pet-drag' });
  await page.see({ css: '.bubble' });

  await turn(settings, 'on', 'Personal Reminders');
  await settings.see('My Reminders');
  await say(pet, page, wish);
  await page.see('Confirm reminder');
});

test('a pet whose games are switched off is only carried, and plays again as soon as they are back', async () => {
  const pet = await startPet();
  const page = await pet.window('pet');
  const settings = await openCenter(pet);
  /** Holds the pet for longer than a game needs to begin, and returns the game. */
  const hold = async () => {
    await reachFor(pet, page);
    await pet.hand.press('middle');
    await new Promise((resolve) => setTimeout(resolve, 1500));
    const { longPressMode = 'idle' } = await stateOf(page);
    await pet.hand.release('middle');
    await untilAtRest(page);
    return longPressMode;
  };
  await turn(settings, 'off', 'Interaction Packs');
  expect(await hold()).toBe('idle');
  // After a reload the page cannot ask for the setting, whose plugin is off.
  await settings.evaluate('void setTimeout(() => location.reload())');
  await settings.see('Plugin not enabled');
  await settings.click('Enable Interaction Packs');
  await settings.see('Hold and shake');
  // The switch must show the setting, not the state from while the plugin was off.
  await until('the switch', () => settings.evaluate(`document.querySelector('#settings-panel-pet .switch').checked`));
  expect(await hold()).not.toBe('idle');
});
