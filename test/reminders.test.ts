import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import type { ReminderListItem } from '../src/shared/reminders.ts';
import type { AppWindow } from './harness/appWindow.ts';
import { drag } from './harness/fileDrop.ts';
import { filesWith } from './harness/filesWith.ts';
import { say } from './harness/livingPet.ts';
import { OtherTime } from './harness/otherTime.ts';
import { startSession } from './harness/session.ts';
import { type Pet, type PetOptions, startChattyPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

const minuteMs = 60_000;

/** Starts a pet with a movable clock and a fake model provider. */
async function startReminding(options: PetOptions = {}) {
  const time = new OtherTime();
  return { time, ...(await startChattyPet({ ...options, environment: time.environment })) };
}

const field = (name: string) => ({ css: `[name="${name}"]` });

/** Of somebody who is not sure that the first one was heard. */
const twoEnters = ['--delay', '250', 'Return', 'Return'];

/** Confirms the reminder with the keyboard. Enter counts only when there was time to read the card. */
const confirm = ({ hand }: Pet, page: AppWindow) =>
  until('Enter to save the reminder', async () => {
    await hand.key('Return');
    return page.evaluate<boolean>(`document.querySelector('.reminder-proposal-card[role="status"]') !== null`);
  });

test('said to the pet, corrected and confirmed, a reminder comes at its time, also after a restart, until it is done', async () => {
  const { pet, time, ...windows } = await startReminding();
  let { page } = windows;
  const session = await startSession(pet.screen.environment);
  await say(pet, page, 'remind me in 30 minutes to fetch the Zwetschgenmus');
  await pet.hand.key(...twoEnters);
  await page.see('Confirm reminder');
  await page.fill(field('text'), 'Stir the Zwetschgenmus');
  await page.pointAt('Update preview');
  await pet.hand.doubleClick();
  await page.see(/^Reminder at /);
  await confirm(pet, page);
  await pet.hand.key('Escape');
  await page.miss('Reminder saved');
  await say(pet, page, 'remind me in 30 minutes to rest');
  await page.pointAt('Create reminder');
  await pet.hand.doubleClick();
  await page.click('Done');
  await pet.hand.type('Thanks');
  await until('the words in the field', () => page.evaluate(`document.activeElement.value === 'Thanks'`));

  // Both fall due while the pet is not running.
  expect(await pet.quit()).toBe(0);
  time.pass(31 * minuteMs);
  await pet.start();
  page = await pet.window('pet');
  await page.see('Remind me in 10 min');
  const { notifications } = await pet.shown();
  expect(notifications).toHaveLength(2);
  expect(JSON.stringify(notifications)).not.toMatch(/Zwetschgenmus|rest/);
  const first = await page.evaluate<string>(`document.querySelector('.bubble').textContent`);
  const [told, other] = first.includes('rest')
    ? ['rest', 'Stir the Zwetschgenmus']
    : ['Stir the Zwetschgenmus', 'rest'];
  await page.see(told);
  await session('clickNotification');
  await page.see(other);

  await page.click('Remind me in 10 min');
  await page.see(told);
  await page.click('Done');
  await page.miss('Remind me in 10 min');
  time.pass(11 * minuteMs);
  await page.see(other);
  await page.click('Done');
  await page.miss('Remind me in 10 min');
  const { userData, home } = pet.screen;
  expect([userData, home].flatMap((folder) => filesWith('Zwetschgenmus', folder))).toEqual([]);
  expect(pet.said).not.toContain('Zwetschgenmus');
});

test('what the pet says under a pointer that rests takes a click', async () => {
  const { pet, time, page } = await startReminding();
  for (const text of ['remind me in 30 minutes to stretch', 'remind me in 90 minutes to drink']) {
    await say(pet, page, text);
    await page.click('Create reminder');
    await page.click('Done');
    await page.miss('Done');
  }
  time.pass(31 * minuteMs);
  await page.see('stretch');
  await page.click('Done');
  await page.miss('Done');
  await until('the window to be small', async () => (await page.bounds()).height === 220);
  time.pass(61 * minuteMs);
  await page.see('drink');
  await until('the button under the pointer', () => page.takesMouse(), { patience: 5000 });
  await pet.hand.click();
  await page.miss('Done');
});

test('who goes on talking after a reminder is heard, and a card that was left open covers none that is due', async () => {
  const { pet, time, provider, page } = await startReminding();
  await say(pet, page, 'remind me in 30 minutes to stretch');
  await page.see('Confirm reminder');
  const word = ['ctrl+shift+u', '4', 'f', '6', '0', 'Return'];
  await pet.hand.key(...word);
  await until('the word to stand there', () => page.evaluate(`document.activeElement.value === '你'`));
  await page.see('Confirm reminder');
  await pet.hand.key('BackSpace');
  await confirm(pet, page);
  await until('the field to have the keyboard', () => page.evaluate(`document.activeElement.tagName === 'INPUT'`));
  // An input method gets the first letter too, and the Return that completes its word. Some show that word in a window of
  // their own, while the field is still empty.
  await page.evaluate(
    `document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true }))`,
  );
  await pet.hand.key(...word);
  await until('the word to stand there', () => page.evaluate(`document.activeElement.value === '你'`));
  await page.see('Reminder saved');
  await pet.hand.key('Return');
  await until('the message', () => provider.requests.at(-1)?.body.messages.at(-1)?.content === '你');

  await say(pet, page, 'remind me in 90 minutes to rest');
  await page.fill(field('text'), 'Rest');
  time.pass(31 * minuteMs);
  await page.see('stretch');
  // Who looks at the keyboard types on.
  await pet.hand.type(' a while');
  await page.click('Done');
  await page.miss('stretch');
  await page.click(field('text'));
  expect(await page.evaluate('document.activeElement.value')).toBe('Rest a while');
});

test('a pet at the edge of the screen tells of a reminder from there', async () => {
  const { pet, time, page } = await startReminding();
  await say(pet, page, 'remind me in 30 minutes to stretch');
  await page.click('Create reminder');
  await page.click('Done');
  await page.miss('Done');
  const { state, place } = await drag(page, [1280 - 325, 300]);
  expect(state).toMatchObject({ edge: 'right' });

  time.pass(31 * minuteMs);
  await page.see('stretch');
  await page.see({ css: '.docked-reminder-card' });
  await page.click('Done');
  await page.miss('stretch');
  await until('the pet to be as it was at its edge', async () => {
    const { x, y } = await page.bounds();
    return isDeepStrictEqual([await page.evaluate('api.getPetWindowState()'), [x, y]], [state, place]);
  });
});

test.each([
  ['free', [600, 400]],
  ['top', [600, 0]],
])('"Done" has one place on all reminders, and what repeats is ended by two clicks (%s)', async (edge, place) => {
  const { pet, time, page } = await startReminding();
  expect((await drag(page, place as [number, number])).state).toMatchObject({ edge });
  const settings = await pet.openSettings('My Reminders');
  await settings.evaluate(`(async () => {
    const soon = new Date(Date.now() + 120_000);
    const time = soon.toTimeString().slice(0, 5);
    const create = (text, recurrence, date) => api.createReminder({ text, recurrence, date, time, locale: 'en' });
    await create('Drink', 'daily', null);
    await create('Look out of the window, as far as you can, and name what you see. '.repeat(3), 'daily', null);
    await create('Rest', 'once', soon.toLocaleDateString('sv'));
  })()`);
  // `OtherTime` moves only the clock of the main process.
  await page.evaluate(`void (Date.now = ((now) => () => now() + ${33 * minuteMs})(Date.now))`);
  time.pass(33 * minuteMs);
  const places = [];
  for (const text of ['Drink', /^Look out/, 'Rest']) {
    await page.see(text);
    await page.see(/^3\d minutes ago$/);
    await page.pointAt('Done');
    places.push(await page.see('Done'));
    if (text === 'Drink') await page.click('Cancel future reminders');
    await page.click(text === 'Drink' ? 'Click again to confirm' : 'Done');
  }
  expect(places).toEqual(Array(3).fill(places[0]));
  const list = 'api.listReminders({}).then(({ page }) => page.items.map(({ status }) => status).sort())';
  expect(await settings.evaluate(list)).toEqual(['cancelled', 'completed', 'scheduled']);
});

test('in the conversation center a long message that only mentions reminders is not lost, and a daily one can be ended', async () => {
  const { pet, time, provider, page } = await startReminding({
    screen: { width: 1920, height: 1080 },
  });
  const settings = await pet.openSettings();
  await settings.evaluate(`api.setLanguagePreference('zh')`);
  await pet.chooseInTray('对话中心…');
  const center = await pet.window('chat');
  await center.click('暂不启用');
  await center.click('新对话');
  const composer = { css: '.composer textarea' };
  const text = '昨天你提醒我带伞，真好';
  const typed = () => center.evaluate<string>(`document.querySelector('${composer.css}').value`);
  await center.fill(composer, text);
  await pet.hand.key('Return');
  await center.see('还需要补充一点');
  await center.miss('未找到该对话');
  await pet.hand.key('Escape');
  await center.miss('还需要补充一点');
  expect(await typed()).toBe(text);
  provider.reply = { text: ['不客气'] };
  await pet.hand.key('Return');
  await center.click('按普通聊天发送');
  await center.see('不客气');
  expect(provider.requests.at(-1)?.body.messages.at(-1)?.content).toBe(text);
  expect(await typed()).toBe('');

  await center.fill(composer, '每天 18:30 提醒我下班');
  await pet.hand.key(...twoEnters);
  await center.see('每天 18:30 提醒');
  await center.pointAt('确认创建');
  await pet.hand.doubleClick();
  await center.see('提醒已保存');
  await center.fill(composer, '谢谢');
  await pet.hand.key('Return');
  await center.miss('提醒已保存');
  await until('the message', () => provider.requests.at(-1)?.body.messages.at(-1)?.content === '谢谢');
  const reminders = () => settings.evaluate<ReminderListItem[]>('api.listReminders({}).then(({ page }) => page.items)');
  const [daily] = await reminders();
  time.pass(Date.parse(daily?.nextFireAtUtc ?? '') - time.now());
  await page.see('下班');
  await page.click('取消后续提醒');
  await page.click('再次点击确认取消');
  await page.miss('下班');
  expect(await reminders()).toMatchObject([{ status: 'cancelled' }]);
});

test('the settings add, change, end and forget reminders, and say what is wrong', async () => {
  const { pet } = await startReminding({ screen: { width: 1920, height: 1080 } });
  const settings = await pet.openSettings('My Reminders');
  await settings.see(/^No personal reminders yet/);
  await settings.click('Add reminder');
  await settings.fill(field('text'), 'Water the plants');

  await settings.click({ css: '[type="date"]' });
  // Nothing tells when the calendar is there.
  await pause(1000);
  await settings.pointAt(field('time'));
  await pet.hand.click();
  await until('the click that closes the calendar to give the keyboard to the time', () =>
    settings.evaluate(`document.activeElement.name === 'time'`),
  );
  await settings.fill(field('date'), '2020-01-01');
  await pet.hand.key('Return');
  await settings.see(/^The reminder time is invalid/);
  await pet.hand.key('shift+Tab');
  await until('the repetition to have the keyboard', () =>
    settings.evaluate(`document.activeElement.tagName === 'SELECT'`),
  );
  await pet.hand.key('Down');
  await settings.miss(field('date'));
  await settings.fill(field('time'), '930');
  await pet.hand.key('Return');
  await settings.see('Every day at 09:30');

  await settings.click('Edit');
  await settings.fill(field('text'), 'Water the cactus');
  await settings.click('Save changes');
  await settings.see('Water the cactus');
  await settings.click('Cancel reminder');
  await settings.click('Click again to confirm');
  await settings.see('Cancelled');
  await settings.click('Delete record');
  await settings.click('Click again to delete');
  await settings.miss('Water the cactus');
  await settings.see(/^No personal reminders yet/);
});
