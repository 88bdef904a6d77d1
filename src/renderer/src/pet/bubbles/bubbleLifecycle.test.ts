/*
 * Runs the bubble lifecycle on a clock that is moved by hand, so minutes of waiting pass without
 * real time. Every test builds a new pet through a helper that shows bubbles, tells which one is
 * in front or folded, and writes down the dismissals. The expectations compare those answers after
 * time passes or a rival bubble arrives. Together they cover reading times, pausing, priorities,
 * folded questions and what may return after a reminder.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import type { BubbleKind, BubblePresentation } from './bubbleKinds.tsx';
import { BubbleLifecycle } from './bubbleLifecycle.ts';

/** A pet that is asked to speak. Bubbles are named by their source. */
function speakingPet() {
  // The clock starts at 1000, and `businessExpiresAt` is a point on the same scale: 4000 means
  // three seconds after the start.
  const clock = new ManualClock(1000);
  const bubbles = new BubbleLifecycle(clock);
  const dismissed: string[] = [];
  // `more` is spread last, so a test can replace any field, the dismissal callback included.
  // Without a key, the kind serves as the key.
  const show = (kind: BubbleKind, sourceKey: string = kind, more: Partial<BubblePresentation> = {}) =>
    bubbles.show({
      sourceKey,
      kind,
      about: '',
      onDismiss: (reason) => dismissed.push(`${sourceKey} ${reason}`),
      ...more,
    } as BubblePresentation);
  const shown = () => bubbles.active?.descriptor.sourceKey ?? null;
  const folded = () => bubbles.compactProactive?.descriptor.sourceKey ?? null;
  /** How long the bubble is still there, in seconds. */
  const lasts = () => {
    const start = clock.now();
    const key = shown();
    // Steps of half a second end when another bubble or none is in front. The limit of 200 seconds
    // stops the loop for bubbles without a deadline, so 200 means that it was still there.
    while (shown() === key && clock.now() < start + 200_000) clock.advance(500);
    return (clock.now() - start) / 1000;
  };
  return { clock, bubbles, dismissed, show, shown, folded, lasts };
}

test('a reply stays as long as it takes to read, and nothing that passes stays for ever', () => {
  // 100 letters give 20,000 + 100 × 80 = 28,000 ms. 400 emoji would give 52,000 ms and are cut to
  // 45,000. The agent status has 8 seconds of its own, but its expiry at 4000 comes first.
  const times: [BubbleKind, Partial<BubblePresentation>, seconds: number][] = [
    ['result', { about: 'a'.repeat(100) }, 28],
    ['result', { about: '👩‍💻'.repeat(400) }, 45],
    ['tap', {}, 5],
    ['error', {}, 30],
    ['agentStatus', { businessExpiresAt: 4000 }, 3],
    ['update', {}, 200],
    ['personalReminder', {}, 200],
  ];
  for (const [kind, more, seconds] of times) {
    const { show, lasts } = speakingPet();
    show(kind, kind, more);
    expect(lasts(), kind).toBe(seconds);
  }
});

test('a bubble waits while somebody reads it, but not for ever', () => {
  const { clock, bubbles, show, shown, lasts, dismissed } = speakingPet();
  show('tap');
  // The tap would end at 6000. Paused at 5000 it keeps 1000 ms, and the ten seconds of reading do
  // not count.
  clock.advance(4000);
  bubbles.pause();
  clock.advance(10_000);
  bubbles.resume();
  expect(lasts()).toBe(1);
  show('result');
  // With the soft time stopped, the hard limit of 120 seconds ends it.
  bubbles.pause();
  expect(lasts()).toBe(120);
  expect(shown()).toBe(null);
  expect(dismissed).toEqual(['tap expired', 'result expired']);
});

test('the more urgent is said first, an update waits, and nothing is said twice', () => {
  const { bubbles, show, shown, dismissed } = speakingPet();
  show('update');
  show('thinking', 'chat', { about: 'a' });
  // Kinds change under the key "chat", from thinking to streaming to result, and the id must
  // survive each change.
  const { id } = bubbles.active!;
  show('streaming', 'chat', { about: 'b' });
  show('tap');
  expect([shown(), bubbles.active]).toMatchObject(['chat', { id, descriptor: { about: 'b' } }]);
  show('result', 'chat');
  expect(bubbles.active?.id).toBe(id);
  bubbles.dismissActive();
  expect(shown()).toBe('update');
  // Both keys are used up: "chat" was closed and "tap" was refused while the chat was in front. A
  // result would otherwise outrank the update.
  for (const key of ['chat', 'tap'] as const) show('result', key);
  expect(shown()).toBe('update');
  bubbles.dismissActiveIfSource('chat');
  bubbles.dismissActiveIfSource('update');
  expect([shown(), dismissed]).toEqual([null, ['chat manual', 'update manual']]);
});

test('an unanswered question folds, comes back when it is wanted, and goes with its time', () => {
  const { clock, bubbles, show, shown, folded, dismissed } = speakingPet();
  show('proactiveSeed', 'question', { businessExpiresAt: 61_000 });
  // The soft time of 20 seconds ends at 21,000, long before the question expires at 61,000, so it
  // folds and no dismissal is reported.
  clock.advance(20_000);
  expect([shown(), folded()]).toEqual([null, 'question']);
  bubbles.expandCompact();
  expect([shown(), folded()]).toEqual(['question', null]);
  show('personalReminder');
  expect([shown(), folded(), dismissed]).toEqual(['personalReminder', 'question', []]);
  clock.advance(40_000);
  expect([shown(), folded(), dismissed]).toEqual(['personalReminder', null, ['question expired']]);

  const later = speakingPet();
  later.show('result');
  // A result outranks a question, so the question goes straight to the folded place. The thinking
  // bubble then drops it and uses up its key.
  later.show('proactiveSeed', 'question');
  expect([later.shown(), later.folded()]).toEqual(['result', 'question']);
  later.show('thinking');
  later.bubbles.dismissActive();
  later.show('proactiveSeed', 'question');
  expect([later.shown(), later.folded()]).toEqual([null, null]);
});

test('what a reminder covers may still be read afterwards', () => {
  const { bubbles, show, shown } = speakingPet();
  for (const [kind, key] of [
    ['result', 'chat'],
    ['personalReminder', 'tea'],
    ['personalReminder', 'walk'],
  ] as const) {
    show(kind, key);
    expect(shown()).toBe(key);
  }
  // This closes "walk" alone. "tea" and "chat" were covered by a reminder, which leaves their keys
  // usable.
  bubbles.dismissActive();
  for (const [kind, key] of [
    ['personalReminder', 'walk'],
    ['personalReminder', 'tea'],
    ['result', 'chat'],
  ] as const) {
    show(kind, key);
    expect(shown()).toBe(key === 'walk' ? null : key);
    bubbles.dismissActive();
  }
});
