import { setTimeout as sleep } from 'node:timers/promises';
import { startFakeProvider } from '../../test/fakes/provider.ts';
import type { AppWindow } from '../../test/harness/appWindow.ts';
import type { FeatureFigure } from '../figure.ts';
import { loadDuring } from '../processes.ts';
import { percentile } from '../repeat.ts';
import { choosePet, leaveAlone, type Subject } from '../subject.ts';

const pieces = 200;

/** Pieces of a reply, each with the time at which it is sent. The page reads the same clock. */
function* clockTicks() {
  for (let piece = 0; piece < pieces; piece++) yield `${(performance.timeOrigin + performance.now()).toFixed(1)} `;
}

/** Runs in the page: records the age of each piece when the frame that shows it is done. */
const watchBubble = `(() => {
  window.delays = [];
  new MutationObserver(() => {
    const [, sent] = document.querySelector('.bubble-streaming .bubble-text')?.textContent.match(/([\\d.]+) $/) ?? [];
    if (!sent || sent === window.lastSent) return;
    window.lastSent = sent;
    const note = () => delays.push(performance.timeOrigin + performance.now() - Number(sent));
    requestAnimationFrame(() => setTimeout(note));
  }).observe(document.body, { subtree: true, childList: true, characterData: true });
})()`;

/** Starts a pet, asks it something, and measures after its reply. */
async function ask(watch: (subject: Subject, page: AppWindow) => Promise<number>): Promise<number> {
  const provider = await startFakeProvider();
  provider.reply = { text: clockTicks(), pauseMs: 30 };
  const subject = await choosePet({ VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url });
  try {
    await subject.start();
    const page = await subject.pet.window('pet');
    await page.evaluate(watchBubble);
    await page.evaluate(`api.sendConversation({ text: 'What time is it?' })`);
    await page.see({ css: '.bubble-result' });
    return await watch(subject, page);
  } finally {
    await subject.pet.end();
    await subject.screen.close();
    await provider.close();
  }
}

/** Time of a piece of a reply from the provider to the screen. */
export const wordInBubble: FeatureFigure = {
  name: 'Word in the bubble',
  unit: 'ms',
  goal: { value: 50 },
  measure: () => ask(async (_, page) => percentile(await page.evaluate<number[]>('delays'), 0.95)),
};

/** Load of the pet while a complete reply is shown, in percent of one core. */
export const openBubble: FeatureFigure = {
  name: 'Open bubble',
  unit: '%',
  goal: { value: 2 },
  measure: () =>
    ask(async (subject) => {
      await leaveAlone(subject);
      return loadDuring(subject.processes(), () => sleep(40_000));
    }),
};
