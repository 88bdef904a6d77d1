import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type FakeProvider, startFakeProvider } from './fakes/provider.ts';
import type { AppWindow } from './harness/appWindow.ts';
import { filesWith } from './harness/filesWith.ts';
import { lockKeyring, startPrompter, unlockKeyring } from './harness/keyring.ts';
import { type Pet, startChattyPet, startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

/** Opens the composer with the keyboard alone, after it has folded. */
async function openComposer(pet: Pet): Promise<void> {
  const page = await pet.window('pet');
  await pet.hand.takeUp('^Vantrel Pal$');
  await page.see({ css: '.dock-launcher' });
  // The pet's window does not take the focus by itself.
  await pet.hand.takeUp('^Vantrel Pal$');
  const focus = () =>
    page.evaluate<string>(`(() => {
      const { activeElement: at } = document;
      return [at.className || at.tagName, [...document.querySelectorAll('*')].indexOf(at)].join(' ');
    })()`);
  for (let at = await focus(); !at.startsWith('INPUT'); ) {
    const before = at;
    await pet.hand.key(at.startsWith('dock-launcher') ? 'Return' : 'Tab');
    at = await until('the keyboard to go on', async () => {
      const now = await focus();
      return now !== before && now;
    });
  }
}

async function say(pet: Pet, text: string): Promise<void> {
  await openComposer(pet);
  await pet.hand.type(text);
  await pet.hand.key('Return');
}

test('a long reply goes back to its first line when it is complete, in a bubble as wide as its lines', async () => {
  const { pet, page, provider } = await startChattyPet();
  await pet.hand.move({ x: 5, y: 5 });
  let isHidden = false;
  function* everything() {
    while (!isHidden) yield 'One more sentence. ';
    // Below it stands nothing but the caret, which goes at the end.
    yield '\n';
    yield* Array(30).fill('');
  }
  provider.reply = { text: everything(), pauseMs: 10 };
  await say(pet, 'Tell me everything');
  const isTrue = (what: string, expression: string) => until(what, () => page.evaluate<boolean>(expression));
  await isTrue('a long reply', `document.querySelector('.bubble-scroll')?.scrollTop > 100`);
  // Bubbles are hidden while the window changes its size, and the end of the reply may come just then.
  const resize = (isResizing: boolean) =>
    page.evaluate(`void document.documentElement.toggleAttribute('data-is-resizing', ${isResizing})`);
  await resize(true);
  isHidden = true;
  await isTrue('the end', `document.querySelector('.bubble-result') !== null`);
  await resize(false);
  await page.see({ css: '.bubble-result' });
  const look = `(() => {
    const scroll = document.querySelector('.bubble-scroll');
    const lines = new Range();
    lines.selectNodeContents(scroll.querySelector('.bubble-text'));
    const end = Math.max(...Array.from(lines.getClientRects(), ({ right }) => right));
    const { left } = scroll.getBoundingClientRect();
    return { top: scroll.scrollTop, isLong: scroll.scrollHeight > scroll.clientHeight, rest: left + scroll.clientWidth - end };
  })()`;
  await until('the first line', async () => (await page.evaluate<{ top: number }>(look)).top === 0);
  const { isLong, rest } = await page.evaluate<{ isLong: boolean; rest: number }>(look);
  expect([isLong, rest < 2]).toEqual([true, true]);

  // Words fade in to the end, also when they are hidden and shown meanwhile.
  await page.evaluate(`(async () => {
    window.words = document.querySelector('.bubble-text').cloneNode(true);
    words.dataset.bubbleTextEffect = 'enter';
    words.style.animationDuration = '1s';
    document.querySelector('.bubble-scroll').append(words);
    for (const visibility of ['hidden', '']) {
      await new Promise((pass) => setTimeout(pass, 100));
      document.body.style.visibility = visibility;
    }
  })()`);
  await until('clear words', () => page.evaluate(`getComputedStyle(words).opacity === '1'`), { patience: 10_000 });
});

test('a list keeps its lines whole, also at 150 %', async () => {
  const { page, provider } = await startChattyPet({ density: 1.5 });
  const lines = Array.from({ length: 25 }, (_, index) => `- **Point** ${index}\n`);
  provider.reply = { text: lines, pauseMs: 30 };
  await page.evaluate(`void api.sendConversation({ text: 'What is on the list?' })`);
  await page.see({ css: '.bubble-result .bubble-actions' });
  const look = `(() => {
    const words = new Range();
    words.selectNodeContents(document.querySelector('.bubble-text'));
    return new Set(Array.from(words.getClientRects(), ({ top }) => top)).size;
  })()`;
  expect(await page.evaluate(look)).toBe(lines.length);
});

const lastWords = ({ requests }: FakeProvider) => requests.at(-1)?.body.messages.at(-1)?.content;

test('whoever types to the pet is answered word by word, can stop it, and goes on', async () => {
  const { pet, page, provider } = await startChattyPet();
  let isHeard = false;
  function* story() {
    yield 'Once upon ';
    while (!isHeard) yield '';
    yield 'a time';
  }
  provider.reply = { text: story(), pauseMs: 30, end: 'stall' };
  await say(pet, 'Tell me a story');
  await page.see('Once upon');
  isHeard = true;
  await page.see('Once upon a time');
  await page.click('Stop');
  await page.see({ css: '.bubble-result' });
  await page.miss('Stop');
  await page.click('Copy');
  await page.see('✓ Copied');
  expect(await pet.shown()).toMatchObject({ clipboard: 'Once upon a time' });

  provider.reply = { text: ['好呀', '！'] };
  await say(pet, '你好，绒绒团');
  await page.see('好呀！');
  expect(lastWords(provider)).toBe('你好，绒绒团');

  // Typing goes on after the field has folded, which opens it again.
  await page.see({ css: '.dock-launcher' });
  await pet.hand.type('And you?');
  await pet.hand.key('Return');
  await until('all of it to be heard', () => lastWords(provider) === 'And you?');

  // So does an input method. The Return that completes its word must not send the message.
  await page.see({ css: '.dock-launcher' });
  await pet.hand.key('ctrl+shift+u', '4', 'f', '6', '0', 'Return');
  await until('the word to stand there', () => page.evaluate(`document.querySelector('.dock input').value === '你'`));
  expect(provider.requests).toHaveLength(3);
  await pet.hand.key('Return');
  await until('the word to be sent', () => lastWords(provider) === '你');
});

test('what is typed while a reply runs stays in the field, and goes out when its writer says so', async () => {
  const { pet, page, provider } = await startChattyPet();
  const stands = (window: AppWindow, text: string) =>
    until(`"${text}" to stand there`, () =>
      window.evaluate(`document.querySelector('.dock input, .composer textarea')?.value === '${text}'`),
    );
  provider.reply = { text: ['One moment'], end: 'stall' };
  await openComposer(pet);
  await pet.hand.key(...['h', 'i', 'Return', 'h', 'o', 'w', 'Return', 'a', 'r', 'e']);
  await page.see('One moment');
  await stands(page, 'howare');
  // Whoever clicks types on.
  await page.click('Stop');
  await pet.hand.type(' you');
  await stands(page, 'howare you');
  await page.click({ css: '.dock-send' });
  await pet.hand.type('so');
  await until('the second question', () => lastWords(provider) === 'howare you');
  await stands(page, 'so');
  await pet.hand.key('BackSpace', 'BackSpace', 'Escape');

  await page.click('Stop');

  await pet.chooseInTray('Conversation Center…');
  const center = await pet.window('chat');
  await center.click('Not now');
  await center.click({ css: '.composer textarea' });
  await pet.hand.key(...['y', 'o', 'u', 'Return', 't', 'o', 'o', 'Return']);
  await center.see('Stop');
  await stands(center, 'too');
  await center.click({ css: '.messages p' });
  await center.click('Stop');
  await pet.hand.type(' hot');
  await stands(center, 'too hot');
  await center.click('Send');
  await pet.hand.type('or cold');
  await until('the last question', () => lastWords(provider) === 'too hot');
  await stands(center, 'or cold');
  await center.see('Stop');
  expect(provider.requests).toHaveLength(4);
});

test('the pet says what keeps it from answering, and answers as soon as it can', async () => {
  const { pet, page, provider } = await startChattyPet();
  for (const [reply, words] of [
    [{ status: 401 }, /^😖 Invalid API key or insufficient permission/],
    [{ status: 429 }, /^😖 .*your quota\/balance is used up/],
    [{ text: ['Here I am'] }, /^Here I am$/],
  ] as const) {
    provider.reply = reply;
    await say(pet, 'Hello');
    await page.see(words);
  }
  await provider.close();
  await say(pet, 'Hello?');
  await page.see(/^😖 Something went wrong during the chat/);
});

test('nothing is written before the user was asked; then the talk goes on where it was', async () => {
  const { pet, page, provider } = await startChattyPet();
  const { userData } = pet.screen;
  provider.reply = { text: ['Nice to meet you'] };
  await say(pet, 'I am called Zephyrine');
  await page.see('Nice to meet you');
  expect([existsSync(join(userData, 'chat')), filesWith('Zephyrine', userData)]).toEqual([false, []]);

  await pet.chooseInTray('Conversation Center…');
  const center = await pet.window('chat');
  const request = { mode: 'encrypted', importCurrentSession: true };
  expect(await center.evaluate(`api.setConversationMode(${JSON.stringify(request)})`)).toMatchObject({ ok: true });
  expect(await pet.quit()).toBe(0);
  await pet.start();
  await pet.hush();
  provider.reply = { text: ['Zephyrine!'] };
  await say(pet, 'What am I called?');
  await (await pet.window('pet')).see('Zephyrine!');
  expect(
    provider.requests
      .at(-1)
      ?.body.messages.map(({ content }) => content)
      .slice(-3),
  ).toEqual(['I am called Zephyrine', 'Nice to meet you', 'What am I called?']);
});

test('what cannot be sent stays where it was typed, and the user hears why', async () => {
  const pet = await startPet();
  const page = await pet.window('pet');
  await say(pet, 'Who are you?');
  await page.see(/^😖 No model configured yet/);
  expect(await page.evaluate(`document.activeElement.value`)).toBe('Who are you?');

  await pet.chooseInTray('Conversation Center…');
  const center = await pet.window('chat');
  await center.click('Not now');
  await center.click('New chat');
  for (const [window, field] of [
    [center, '.composer textarea'],
    [page, '.dock input'],
  ] as const) {
    await window.click({ css: field });
    await window.evaluate(
      `document.execCommand('selectAll') && document.execCommand('insertText', false, 'x'.repeat(32_001))`,
    );
    await pet.hand.key('Return');
    await window.see(/This is too long: it has 32,001 characters/);
    expect(await window.evaluate(`document.querySelector('${field}').value.length`)).toBe(32_001);
  }
});

test('a key in a locked keyring is no missing key: the text waits, and goes out as soon as the keyring is open', async () => {
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  provider.reply = ({ body }) =>
    body.stream ? { text: ['Here I am'] } : { body: '{"choices":[{"message":{"content":"pong"}}]}' };
  const pet = await startPet({
    environment: {
      NODE_OPTIONS: `--import ${join(import.meta.dirname, 'fakes/everyProvider.ts')}`,
      VANTREL_TEST_PROVIDER_URL: provider.url,
    },
  });
  const settings = await pet.openSettings();
  await settings.evaluate(`api.testAndActivateProvider({ id: 'glm', apiKey: 'sk-any' })`);
  await pet.quit();

  await lockKeyring(pet.screen);
  await pet.start();
  await pet.hush();
  const page = await pet.window('pet');
  await say(pet, 'Hello?');
  await page.see(/^😖 The API key lies in this system's secret store, which did not open/);
  await unlockKeyring(pet.screen);
  await pet.hand.key('Return');
  await page.see('Here I am');
  expect(lastWords(provider)).toBe('Hello?');
});

test('while the system asks for a password, the pet can be quit at once, and the conversation center waits for the answer', async () => {
  const pet = await startPet({ environment: { GDK_DPI_SCALE: '2' } });
  await pet.chooseInTray('Conversation Center…');
  await (await pet.window('chat')).evaluate(`api.setConversationMode({ mode: 'encrypted' })`);
  await pet.quit();
  await lockKeyring(pet.screen);
  const startAsked = async () => {
    const prompter = await startPrompter(pet.screen);
    onTestFinished(prompter.putAway);
    await pet.start();
    await prompter.asks();
    return prompter;
  };

  const first = await startAsked();
  const start = performance.now();
  await pet.quit();
  expect(performance.now() - start).toBeLessThan(8000);
  first.putAway();

  const second = await startAsked();
  await pet.chooseInTray('Conversation Center…');
  second.putAway();
  const center = await pet.window('chat');
  await pet.hand.takeUp('Conversation Center');
  await until('the field to have the keyboard', () =>
    center.evaluate(
      `(document.querySelector('.composer textarea')?.focus(), document.activeElement.tagName === 'TEXTAREA')`,
    ),
  );
  await pet.hand.type('Hello?');
  await pet.hand.key('Return');
  // With such large text there is room for one notice, and the other one says that the history is locked.
  await until('the reason to be in sight', () =>
    center.evaluate(`(() => {
      const [all, reason] = ['.notices', '.notice.bad'].map((each) => document.querySelector(each)?.getBoundingClientRect());
      return reason?.bottom <= all?.bottom;
    })()`),
  );
});
