/*
 * Measures how much processor time the chat window needs per frame when its list is as long as it
 * gets here. A separate script first writes the conversation, then the pet starts on a virtual
 * screen and its chat window loads all messages. While a slow reply from a fake provider comes in,
 * the page scrolls itself, and the work of the processes that came with the window is divided by
 * the number of frames.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import { startFakeProvider } from '../../test/fakes/provider.ts';
import { Pet } from '../../test/harness/pet.ts';
import type { FeatureFigure } from '../figure.ts';
import { familyOf, workOf } from '../processes.ts';

const writer = join(import.meta.dirname, '../writeLongTalk.ts');
const frames = 300;

/** Loads older messages, one batch at a time, up to the first. */
const readAll = `(async () => {
  const count = () => document.querySelectorAll('article').length;
  for (let button; (button = document.querySelector('.messages button:not(.copy)')); ) {
    const before = count();
    button.click();
    while (count() === before) await new Promise(requestAnimationFrame);
  }
  return count();
})()`;

/**
 * Continues the first conversation in the list. The second of waiting lets the reply begin before
 * the scrolling does.
 */
const goOnTalking = `(async () => {
  const [{ id: conversationId }] = (await api.listConversations()).items;
  await api.sendConversation({ text: 'Go on!', conversationId });
  await new Promise((done) => setTimeout(done, 1000));
})()`;

/**
 * Moves 40 pixels per frame, from 1000 to 12,960, and waits for a frame after each step so that
 * each position can be drawn.
 */
const scroll = `(async () => {
  const list = document.querySelector('.messages');
  for (let frame = 0; frame < ${frames}; frame++) {
    list.scrollTop = 1000 + frame * 40;
    await new Promise(requestAnimationFrame);
  }
})()`;

/** Processor time per frame while 10,000 messages are scrolled and a reply is coming in. */
export const longTalk: FeatureFigure = {
  name: '10,000 messages, frame',
  unit: 'ms',
  goal: { value: 16 },
  async measure() {
    const provider = await startFakeProvider();
    const screen = await startVirtualScreen();
    const pet = new Pet(screen, { VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url });
    try {
      // The script gets the environment of the screen, as the pet belongs to that screen, and has
      // to finish before the pet starts.
      await promisify(execFile)('node', [writer], { env: screen.environment });
      await pet.start();
      // Noted before the chat window opens, so that its processes can be told from the rest later.
      const others = familyOf(pet.pid);
      await pet.chooseInTray('Conversation Center…');
      const center = await pet.window('chat');
      await center.click('Enable encrypted local history');
      await center.see('10000 messages');
      const read = await center.evaluate(readAll);
      // Scrolling a shorter list would be easier and give a figure that is too good.
      if (read !== 10_000) throw new Error(`Only ${read} messages can be read`);

      // 300 words with pauses of 100 ms last about 30 seconds, while 300 frames take about 5 at 60
      // a second, so the reply outlasts the scrolling.
      provider.reply = { text: Array.from({ length: 300 }, (_, word) => `word ${word} `), pauseMs: 100 };
      await center.evaluate(goOnTalking);
      const page = familyOf(pet.pid).filter((process) => !others.includes(process));
      const before = workOf(page);
      await center.evaluate(scroll);
      // Seconds of work become milliseconds per frame: 2.4 seconds over 300 frames are 8 ms.
      return ((workOf(page) - before) / frames) * 1000;
    } finally {
      await pet.end();
      await screen.close();
      await provider.close();
    }
  },
};
