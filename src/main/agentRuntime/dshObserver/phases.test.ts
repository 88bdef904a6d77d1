/*
 * Runs PhaseDirector and the projection with times given as plain numbers, so no test waits or
 * depends on a real clock. Each test builds its own objects and shares no state with the others.
 */
import { expect, test } from 'vitest';
import { PhaseDirector } from './phases.ts';
import { nativePetProjection } from './projection.ts';

const minute = 60_000;

/**
 * Empties the queue as a page would: take a snapshot, note its transition, acknowledge it, repeat.
 * Without the acknowledgement the same transition would come back forever.
 */
function transitionsOf(director: PhaseDirector, now: number): string[] {
  const shown: string[] = [];
  for (;;) {
    const { transition } = director.snapshot('one', now);
    if (!transition) return shown;
    shown.push(transition.phase);
    director.acknowledge([transition.id]);
  }
}

test('work that changes quickly is shown as one change, and only the latest changes are kept', () => {
  const director = new PhaseDirector();
  const tell = (...steps: [phase: 'working' | 'tooling' | 'failed' | 'received', at: number][]) => {
    for (const [phase, at] of steps) director.update('one', phase, at, at);
  };
  // 400 ms apart and both phases of ongoing work, so the second replaces the first.
  tell(['working', 1000], ['tooling', 1400]);
  expect(transitionsOf(director, 1400)).toEqual(['tooling']);
  // The gap of 700 ms exceeds the 600 ms for merging. 'failed' never merges, however short the
  // gap.
  tell(['working', 3000], ['tooling', 3700], ['failed', 3800], ['working', 3900]);
  expect(transitionsOf(director, 4000)).toEqual(['working', 'tooling', 'failed', 'working']);
  // Nine alternating changes, from 5000 to 13,000, of which the oldest falls out.
  for (let at = 5000; at < 14_000; at += 1000) tell([at % 2000 ? 'failed' : 'received', at]);
  expect(transitionsOf(director, 14_000)).toHaveLength(8);
  tell(['received', 20_000]);
  expect(transitionsOf(director, 20_000 + minute)).toEqual([]);
});

test('a session that says nothing more is idle, then forgotten, and a few dozen are enough', () => {
  const director = new PhaseDirector();
  director.update('one', 'working', 1, 0);
  // Ignored, because its sequence is not higher than the known one.
  director.update('one', 'failed', 1, 0);
  const phaseAt = (now: number) => director.snapshot(null, now).foreground?.phase;
  expect([phaseAt(15 * minute - 1), phaseAt(15 * minute), phaseAt(30 * minute)]).toEqual([
    'working',
    'idle',
    undefined,
  ]);
  // The eight oldest, s0 to s7, are pruned. The requested 's0' is therefore gone and the youngest
  // session stands in, hence 'derived'.
  for (let index = 0; index < 40; index++) director.hydrate(`s${index}`, 'completed', index);
  expect(director.snapshot('s0', 40)).toMatchObject({ summary: { ready: 32 }, foreground: { confidence: 'derived' } });
});

test('DeepSeek Harness gets a proper state back, whatever it has kept', () => {
  const { apply, view, schema, init } = nativePetProjection(() => 5);
  const working = apply(init(), { type: 'turn/start', seq: 0 });
  expect(working).toEqual({ phase: 'working', sequence: 0, updatedAtMillis: 5 });
  expect(apply(working, { type: 'turn/end', seq: 0 })).toBe(working);
  expect(apply(working, { type: 'unheard/of', seq: 9 })).toBe(working);
  for (const kept of [undefined, { phase: 'odd', sequence: 1, updatedAtMillis: 1 }, { ...init(), sequence: -2 }]) {
    expect(schema.parse(view(kept))).toEqual(init());
    expect(() => schema.parse(kept)).toThrow('INVALID_VANTREL_NATIVE_PET_PROJECTION');
  }
});
