/*
 * Emits to a failing and a working listener, with microtasks collected instead of run.
 */
import { expect, test, vi } from 'vitest';
import { Emitter } from './emitter.ts';

test('a listener that fails robs neither the others nor who emits, and its error is still thrown where it is logged', () => {
  const later: (() => void)[] = [];
  vi.stubGlobal('queueMicrotask', (run: () => void) => later.push(run));
  const events = new Emitter<{ asleep: [string] }>();
  const heard: string[] = [];
  events.on('asleep', () => expect.fail('broken'));
  const off = events.on('asleep', (who) => heard.push(who));
  events.emit('asleep', 'Mossbell');
  off();
  events.emit('asleep', 'Brindel');
  vi.unstubAllGlobals();
  // The failing listener stays subscribed, so both emits queue an error, while the second name
  // goes unheard after `off`.
  expect([heard, later.length]).toEqual([['Mossbell'], 2]);
  expect(later[0]).toThrow('broken');
});
