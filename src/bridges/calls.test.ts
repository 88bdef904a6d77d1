import { expect, test } from 'vitest';
import { bridgeMethods } from '../shared/channels/table.ts';
import { createCalls } from './calls.ts';

function listeningHost() {
  const sent: unknown[][] = [];
  const listeners = new Set<{ channel: string; hear: (...payload: unknown[]) => void }>();
  const host: VantrelHost = {
    invoke: async (...message) => void sent.push(message),
    send: (...message) => void sent.push(message),
    on(channel, hear) {
      const entry = { channel, hear };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    pathOfFile: (file) => `/desk/${file.name}`,
    expose: () => {},
  };
  const push = (channel: string, ...payload: unknown[]) => {
    for (const entry of [...listeners]) if (entry.channel === channel) entry.hear(...payload);
  };
  return { host, sent, push };
}

test('calls reach their channel in the form that main expects', async () => {
  const { host, sent } = listeningHost();
  const api = createCalls(bridgeMethods('pet'), host);
  const files = [new File([], 'a.txt'), new File([], 'b')];
  await api.interpretReminder?.('tea at five');
  await api.setProactiveFeedback?.('id', null);
  await api.archiveDroppedItems?.(files);
  await api.archiveDroppedItems?.([]);
  expect(api.moveWindow?.(3, 4)).toBeUndefined();
  expect(sent).toEqual([
    ['reminders:interpret', { text: 'tea at five' }],
    ['proactive:setFeedback', { promptId: 'id', feedback: null }],
    ['desktop:archiveDropped', ['/desk/a.txt', '/desk/b']],
    ['desktop:archiveDropped', []],
    ['window:move', 3, 4],
  ]);
});

test('a subscription hears the payload alone and ends without touching its neighbour', () => {
  const { host, push } = listeningHost();
  const api = createCalls(bridgeMethods('pet'), host);
  const heard: unknown[][] = [];
  const subscribe = (name: string) => api.onPetNameChanged?.((...payload: unknown[]) => heard.push([name, ...payload]));
  const first = subscribe('first') as () => void;
  subscribe('second');
  push('pet:nameChanged', 'Momo', 'more');
  first();
  push('pet:nameChanged', 'Bobo');
  expect(heard).toEqual([
    ['first', 'Momo'],
    ['second', 'Momo'],
    ['second', 'Bobo'],
  ]);
});
