/*
 * Drives the reaction reducer through offers, finishes and withdrawals at made-up times and
 * compares the sticker playing after each. No real clock is involved, so the times in the lists
 * decide gaps and pauses.
 */
import { expect, test } from 'vitest';
import {
  emptyReactionQueue,
  type ReactionQueueAction,
  type SemanticEventKind,
  semanticReactionReducer,
} from './reactionQueue.ts';

/** A queue that is told things at given milliseconds, and answers the sticker that plays then. */
function startQueue() {
  let state = emptyReactionQueue;
  const apply = (action: ReactionQueueAction) => {
    state = semanticReactionReducer(state, action);
    // Null while nothing plays; otherwise the sticker and its number, as in great-job 1.
    return state.active && `${state.active.request.id} ${state.active.request.nonce}`;
  };
  return {
    offer: (now: number, kind: SemanticEventKind, key = 'a') => apply({ type: 'offer', event: { kind, key }, now }),
    finish: (nonce: number) => apply({ type: 'finish', nonce }),
    withdraw: (kind: SemanticEventKind, key = 'a') => apply({ type: 'withdraw', event: { kind, key } }),
    get state() {
      return state;
    },
  };
}

test('what matters more replaces what plays, and nothing is answered twice', () => {
  const queue = startQueue();
  // Finishing 1 changes nothing because 2 has replaced it. The second agent-blocked offer repeats
  // a known event and stays silent, while the key b with spaces round it can be withdrawn as plain
  // b.
  expect([
    queue.offer(0, 'agent-ready'),
    queue.offer(100, 'agent-needs-input'),
    queue.finish(1),
    queue.offer(200, 'agent-blocked'),
    queue.finish(2),
    queue.offer(90_000, 'agent-blocked'),
    queue.offer(90_000, 'agent-blocked', ' b '),
    queue.withdraw('agent-blocked', 'other'),
    queue.withdraw('agent-blocked', 'b'),
  ]).toEqual([
    ...['great-job 1', 'are-you-there 2', 'are-you-there 2', 'are-you-there 2', null],
    ...[null, 'please-wait 3', 'please-wait 3', null],
  ]);
});

test('stickers keep a gap, and each its own pause whatever calls for it', () => {
  const queue = startQueue();
  const play = (...offered: Parameters<typeof queue.offer>) => {
    const shown = queue.offer(...offered);
    // When nothing new played, this number is an old one and finishing it has no effect.
    queue.finish(queue.state.nextNonce - 1);
    return shown;
  };
  expect([
    play(0, 'reminder-completed'),
    play(1000, 'chat-request-started'),
    play(1500, 'chat-request-started', 'b'),
    play(29_000, 'agent-ready'),
    play(30_000, 'agent-ready', 'b'),
    play(40_000, 'agent-ready', '  '),
  ]).toEqual(['great-job 1', null, 'please-wait 2', null, 'great-job 3', null]);
  // Six were offered, and the blank key leaves no trace.
  expect(queue.state.seenEventIdentities).toHaveLength(5);
  for (let n = 0; n < 64; n++) queue.offer(50_000, 'agent-running', `${n}`);
  queue.finish(4);
  // The event from time 0 plays again, as 64 newer ones have pushed it out of the record.
  expect(queue.offer(100_000, 'reminder-completed')).toBe('great-job 5');
  queue.finish(5);
  expect(queue.offer(20_000, 'reminder-completed', 'b'), 'after the clock was set back').toBe('great-job 6');
});
