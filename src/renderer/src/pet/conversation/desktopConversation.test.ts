import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import type { ProactivePrompt } from '../../../../shared/proactive.ts';
import { StandInMain } from '../speech/standInMain.fixture.ts';
import { DesktopConversation } from './desktopConversation.ts';

async function chattingPet() {
  const main = new StandInMain();
  const clock = new ManualClock(1_000_000);
  const thought: string[] = [];
  const conversation = new DesktopConversation({
    api: main.api,
    clock,
    onDesktopRequestStarted: (key) => thought.push(`${key} begins`),
    onDesktopRequestReady: (key) => thought.push(`${key} ends`),
  });
  conversation.start();
  const hear = async () => {
    for (let turn = 0; turn < 20; turn++) {
      main.waiting.shift()?.();
      await Promise.resolve();
    }
  };
  const prompt = (id: string, kind: ProactivePrompt['kind'], lasts = 60_000) =>
    main.tell('prompt', { id, kind, expiresAt: new Date(clock.now() + lasts).toISOString() });
  await hear();
  return { main, clock, conversation, thought, hear, prompt };
}

test('a request keeps its bubble from the first thought to the last word, wherever it was asked', async () => {
  const { main, conversation, thought, hear } = await chattingPet();
  const areTaken = Promise.all(['  ', ' hi ', 'more'].map((text) => conversation.send(text)));
  expect(main.sent).toEqual([{ text: 'hi' }]);
  expect(conversation.state).toMatchObject({ status: 'thinking', presentationKey: 'request:local:1' });
  main.grow('Hel');
  main.grow('lo');
  await hear();
  expect(await areTaken).toEqual([false, true, false]);
  expect(conversation.state).toMatchObject({ status: 'streaming', presentationKey: 'request:local:1', reply: 'Hello' });
  main.end('request-completed');
  expect(conversation.state).toMatchObject({ status: 'idle', presentationKey: 'request:local:1', reply: 'Hello' });

  main.begin('wechat');
  main.end('request-completed');
  expect(conversation.state.presentationKey).toBe('request:local:1');
  main.begin('desktop');
  expect(conversation.state).toMatchObject({ status: 'thinking', presentationKey: 'request:r3', reply: '' });
  conversation.cancel();
  expect(conversation.state).toMatchObject({ status: 'idle', presentationKey: null });
  expect(thought).toEqual(['request:local:1 begins', 'request:local:1 ends', 'request:r3 begins', 'request:r3 ends']);
});

test('a pet that becomes another one while it presents itself begins anew', async () => {
  const { main, conversation, hear } = await chattingPet();
  conversation.introduce();
  await hear();
  main.grow('I am Brin');
  conversation.introduce();
  await hear();
  expect(conversation.state).toMatchObject({ status: 'thinking', reply: '', presentationKey: 'request:local:2' });
  main.grow('I am Mossbell');
  main.end('request-completed');
  await hear();
  expect(conversation.state).toMatchObject({ status: 'idle', reply: 'I am Mossbell' });
});

test('a question that the pet asked is answered by the next text, and waits if that is refused', async () => {
  const { main, conversation, hear, prompt } = await chattingPet();
  prompt('q', 'conversation_seed');
  main.begin('wechat');
  const isTaken = conversation.send('yes');
  expect(conversation.state.proactivePrompt).toBe(null);
  await hear();
  expect(await isTaken).toBe(false);
  expect(conversation.state).toMatchObject({ status: 'error', proactivePrompt: { id: 'q' } });
  main.end('request-completed');
  void conversation.send('yes');
  main.end('request-failed');
  await hear();
  expect(conversation.state).toMatchObject({ status: 'error', proactivePrompt: null });
  expect(main.sent.map(({ proactivePromptId }) => proactivePromptId)).toEqual(['q', 'q']);
  expect(main.dismissed).toEqual([]);
});

test('what the pet said of its own accord ends with its time, and main hears of it once', async () => {
  const { main, clock, conversation, prompt } = await chattingPet();
  prompt('late', 'ambient_line', 0);
  expect(conversation.state.proactivePrompt).toBe(null);
  prompt('line', 'ambient_line');
  clock.advance(59_999);
  expect(conversation.state.proactivePrompt?.id).toBe('line');
  clock.advance(60_000);
  prompt('next', 'ambient_line');
  void conversation.send('hi');
  expect([conversation.state.proactivePrompt, main.dismissed]).toEqual([null, ['line', 'next']]);
});
