import { expect, test } from 'vitest';
import type { ConversationEvent } from '../../shared/conversation.ts';
import { Emitter } from '../../shared/emitter.ts';
import { createFeatureHandles } from '../ports/handles.ts';
import { ConversationAdapter, type ConversationRuntimeBundle } from './conversationAdapter.ts';

function conversation() {
  const seen: string[] = [];
  const events = new Emitter<{ event: [ConversationEvent] }>();
  const key = Promise.withResolvers<boolean>();
  const send = (text: string) => ({ ok: true, requestId: text, conversationId: null });
  const bundle = {
    service: { isBusy: () => true, send, subscribe: (listener: () => void) => events.on('event', listener) },
    storage: { openLate: async () => {}, shutdown: () => void seen.push('history closed') },
  } as unknown as ConversationRuntimeBundle;
  const adapter = new ConversationAdapter({
    createRuntime: async () => bundle,
    openKey: () => key.promise,
    window: {
      open: () => seen.push('window'),
      close() {
        seen.push('window closed');
        throw new Error('already gone');
      },
    },
    writeMarkdown: () => {},
  });
  const { conversation: chat } = createFeatureHandles({ conversation: adapter });
  chat.subscribeAvailability((available) => seen.push(`available ${available}, ${chat.isAvailable()}`));
  return { adapter, chat, events, seen, key };
}

test('the window closes and everybody knows before the history does, whatever fails', async () => {
  const { adapter, chat, seen } = conversation();
  expect([chat.isAvailable(), chat.isBusy()]).toEqual([false, false]);
  expect(() => chat.openWindow()).toThrow('对话中心运行时不可用');
  await adapter.setReady();
  await adapter.setActive(true);
  expect([chat.isAvailable(), chat.isBusy()]).toEqual([true, true]);
  await expect(adapter.setActive(false)).rejects.toThrow('already gone');
  expect(chat.isAvailable()).toBe(false);
  expect(seen).toEqual(['available true, true', 'available false, false', 'window closed', 'history closed']);
});

test('no listener can change what the next one hears, and all of them survive a restart', async () => {
  const { adapter, chat, events } = conversation();
  const heard: unknown[] = [];
  chat.subscribe((event) => Object.assign(event, { revision: -1 }));
  chat.subscribe(({ revision }) => heard.push(revision));
  await adapter.setReady();
  for (const revision of [1, 2]) {
    await adapter.setActive(true);
    events.emit('event', { type: 'history-changed', revision });
    await adapter.setActive(false).catch(() => {});
  }
  expect(heard).toEqual([1, 2]);
});

test.each([true, false])('what is said waits until the key is open or stays locked: %s', async (isOpen) => {
  const { adapter, chat, key } = conversation();
  await adapter.setReady();
  await adapter.setActive(true);
  const answers = [chat.send('a'), chat.send('b')];
  const turn = new Promise((done) => setImmediate(done, 'waits'));
  expect(await Promise.race([...answers, turn])).toBe('waits');
  key.resolve(isOpen);
  const refusal = { ok: false, error: { code: 'API_KEY_LOCKED' } };
  expect(await Promise.all(answers)).toMatchObject(
    isOpen ? [{ requestId: 'a' }, { requestId: 'b' }] : [refusal, refusal],
  );
});
