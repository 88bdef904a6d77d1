import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AppWindow } from './harness/appWindow.ts';
import { textsNow } from './harness/senses.ts';
import { type Pet, type PetOptions, startChattyPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

async function startChat(environment: PetOptions['environment'] = {}) {
  // Wide enough that the pet's bubble, which repeats each reply, does not cover the window.
  const screen = { width: 1920, height: 1080 };
  const chatty = await startChattyPet({ screen, environment });
  await until('the chat to start', () => chatty.page.evaluate('api.isConversationAvailable()'));
  return chatty;
}

async function openCenter(pet: Pet): Promise<AppWindow> {
  await pet.chooseInTray('Conversation Center…');
  return pet.window('chat');
}

const confirm = 1;
const composer = { css: '.composer textarea' };

test('whoever keeps the history reads on after a restart, takes a talk along, and can forget one or all', async () => {
  const { provider, pet, page } = await startChat();
  const markup = '<img src="x" onerror="document.body.remove()"> & <b>tea</b>';
  provider.reply = { text: [markup] };
  await page.evaluate(`api.sendConversation({ text: 'What is in Zwetschgenmus?' })`);
  let center = await openCenter(pet);
  await center.see('Save chat history on this device?');
  await center.click('Enable encrypted local history');
  await center.click('Save this session too');
  await center.see('Encrypted local history');
  await center.see(markup);

  expect(await pet.quit()).toBe(0);
  await pet.start();
  center = await openCenter(pet);
  await center.see(markup);
  provider.reply = { text: ['Plums', ' and patience.'], pauseMs: 500 };
  await center.fill(composer, 'And what else?');
  await center.pointAt('Send');
  await pet.hand.doubleClick();
  await center.see('Plums and patience.');
  expect(
    provider.requests
      .at(-1)
      ?.body.messages.map(({ content }) => content)
      .slice(1),
  ).toEqual(['What is in Zwetschgenmus?', markup, 'And what else?']);

  await center.click('New chat');
  await center.see('No messages in this conversation');
  let isHeard = false;
  provider.reply = {
    text: (function* () {
      yield 'One plum';
      while (!isHeard) yield '';
      yield ', two plums';
    })(),
    pauseMs: 30,
    end: 'stall',
  };
  await pet.hand.type('Count plums');
  await pet.hand.key('Return');
  await center.pointAt('One plum');
  await pet.hand.doubleClick();
  const selected = () => center.evaluate('getSelection().toString()');
  expect(await selected()).toMatch(/^(One|plum) ?$/);
  isHeard = true;
  await center.see('One plum, two plums');
  expect(await selected()).toMatch(/^(One|plum) ?$/);
  await center.click('What is in Zwetschgenmus?');
  await center.see(/^Vantrel is replying/);
  await center.click('Stop');
  await center.miss(/^Vantrel is replying/);

  const path = join(pet.screen.home, 'plums.md');
  await pet.answerDialog(confirm);
  await pet.answerDialog(path);
  await center.click('Export Markdown');
  await center.see('Markdown exported');
  expect(await readFile(path, 'utf8')).toContain('Plums and patience.');

  provider.reply = { status: 401 };
  await center.fill(composer, 'Hello?');
  await pet.hand.key('Return');
  const words = await center.see(/^Invalid API key/);
  const bar = await center.see({ css: '.notice.bad' });
  expect(words.x + words.width).toBeLessThan(bar.x + bar.width);

  await pet.answerDialog(null);
  await center.click('Delete');
  await until('the question', async () => (await pet.shown()).dialogs.length);
  await pet.answerDialog(confirm);
  await center.click('Delete');
  await center.see('Conversation deleted');
  await center.miss('What is in Zwetschgenmus?');
  await center.click('Count plums');
  await center.see('One plum, two plums');
  await center.see('Stopped');

  await pet.answerDialog(confirm);
  await center.click('Clear all');
  await center.see('Chat history cleared');
  await center.see(/^No conversations yet/);
});

test('the keyboard alone does everything, in both languages, for whoever keeps no history', async () => {
  const { provider, pet } = await startChat({ GDK_DPI_SCALE: '2' });
  const center = await openCenter(pet);
  const goTo = async (wanted: string, key = 'Tab') => {
    for (const passed: string[] = []; ; ) {
      const { name } = await center.moveFocus(key);
      expect(name).toMatch(/\p{L}/u);
      if (name.includes(wanted)) return;
      if (passed.length > 20) throw new Error(`"${wanted}" is not among ${passed.join(', ')}`);
      passed.push(name);
    }
  };
  const texts = () => center.evaluate<string[]>(`(${textsNow})()`);

  await center.see('Save chat history on this device?');
  const question = await texts();
  await goTo('Not now');
  await pet.hand.key('Return');
  await center.see('This session only');
  await goTo('New chat');
  await center.moveFocus('Return');
  await pet.hand.type('Hi');
  await pet.hand.key('Return');
  await center.see('Hello!');
  await until('the end', () => center.evaluate('api.getConversationSnapshot().then((now) => !now.activeRequest)'));
  provider.reply = { text: ['Yes, I can', ' see you.'], end: 'stall' };
  await pet.hand.type('Hello?');
  await pet.hand.key('shift+Return');
  await pet.hand.type('Anybody there?');
  await pet.hand.key('Return');
  await center.see('Yes, I can see you.');
  expect(provider.requests.at(-1)?.body.messages.at(-1)?.content).toBe('Hello?\nAnybody there?');
  await goTo('Stop');
  await pet.hand.key('Return');
  await center.see('Stopped');
  await goTo('Copy', 'shift+Tab');
  await pet.hand.key('Return');
  await until('the copy', async () => (await pet.shown()).clipboard === 'Yes, I can see you.');

  await goTo('New chat', 'shift+Tab');
  await center.moveFocus('Return');
  await center.see('No messages in this conversation');
  await goTo('Draft', 'shift+Tab');
  await goTo('Hi', 'Down');
  await center.see('Yes, I can see you.');
  const english = [...question, ...(await texts())];
  await pet.chooseInTray('Settings…');
  await (await pet.window('settings')).evaluate(`api.setLanguagePreference('zh')`);
  await center.see('仅本次运行');
  const chinese = new Set(await texts());
  const said = /^(Hi|Hello!|Hello\?\s.*|Yes, I can see you\.)$/;
  expect(english.filter((text) => /\p{L}/u.test(text) && chinese.has(text) && !said.test(text))).toEqual([]);

  expect(await pet.quit()).toBe(0);
  await pet.start();
  await pet.chooseInTray('对话中心…');
  await (await pet.window('chat')).see(/^还没有对话/);
});

test('whoever reads old words stays at them, whatever comes before or after', async () => {
  const { provider, pet, page } = await startChat();
  const say = (text: string) =>
    page.evaluate(`new Promise((heard) => {
      const off = api.onConversationEvent(({ type }) => {
        if (type !== 'request-completed') return;
        off();
        heard();
      });
      api.sendConversation({ text: '${text}' });
    })`);
  for (let turn = 1; turn <= 60; turn++) await say(`Word ${turn}.`);
  const center = await openCenter(pet);
  await center.click('Not now');
  await center.see('Word 60.');
  const isAtEnd = `(({ scrollTop, scrollHeight, clientHeight }) => scrollHeight - scrollTop - clientHeight < 1)(
    document.querySelector('.messages'))`;
  expect(await center.evaluate(isAtEnd)).toBe(true);

  const place = async () => (await center.see('Word 11.')).y;
  const show = (text: string) =>
    until(text, () => center.evaluate(`document.querySelector('.messages').textContent.includes('${text}')`));
  await center.see('Load earlier messages');
  const before = await place();
  provider.reply = { text: Array.from({ length: 30 }, () => 'And so it went on. ') };
  await say('Word 61.');
  await show('And so it went on. '.repeat(30).trim());
  expect(await place()).toBe(before);
  await center.click('Load earlier messages');
  await show('Word 1.');
  // Pages scroll by whole pixels, so lines with a fractional height move a little.
  expect(Math.abs((await place()) - before)).toBeLessThan(1);
});
