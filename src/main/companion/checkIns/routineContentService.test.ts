/*
 * Runs the service on a state file in a fresh folder, with a clock moved by hand so that days pass
 * without waiting. The pack has three check-ins a moment, each for that moment alone, so the rules
 * against repeating soon leave nothing to choose. The tests look at a run of many asks, at two
 * installations and at sixty days of little use.
 */
import { rmSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { type ProactiveMoment, proactiveMoments, routineReminderTypes } from '../../../shared/proactive.ts';
import { hastyDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { RoutineContentService } from './routineContentService.ts';
import type { RoutineItem, RoutinePack } from './routinePack.ts';
import { openRoutineState } from './routineState.ts';

/** Three check-ins a moment, of three types. */
const items = proactiveMoments.flatMap((moment, row) =>
  [0, 1, 2].map(
    (index): RoutineItem => ({
      id: `rr_${(row * 3 + index).toString(16).padStart(16, '0')}`,
      text: { 'zh-CN': `${moment}的提醒`, en: `${moment} reminder` },
      moments: [moment],
      reminderType: routineReminderTypes[(row + index) % 7]!,
    }),
  ),
);
const pack = { packId: 'legacy-fallback-v1', generatedAt: '2027-01-01T00:00:00Z', items } as RoutinePack;

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

/**
 * The clock starts at 08:00 UTC on 1 March, as months count from zero. A second start in the same
 * folder reads the state that the first one left.
 */
function start(seed = '0'.repeat(32), clock = new ManualClock(Date.UTC(2027, 2, 1, 8))) {
  const log = { logInfo() {}, logError() {} };
  const state = openRoutineState({ userDataDirectory: folder, clock, log, disk: hastyDisk }, seed);
  const service = new RoutineContentService({ pack, state, calendar: { clock, getTimeZone: () => 'Etc/UTC' } });
  return { clock, state, select: (moment: ProactiveMoment) => service.select(moment, 'en', clock.now()) };
}

test('No check-in comes twice a day, and no type twice in a row', () => {
  const { clock, select } = start();
  const said = proactiveMoments.flatMap((moment) =>
    [1, 2, 3, 4].map(() => {
      // With three check-ins a moment, the fourth ask finds nothing new and gives undefined, which
      // the `flatMap` below drops.
      clock.advance(1_800_000);
      return select(moment);
    }),
  );
  const shown = said.flatMap((selection) => selection ?? []);
  expect(shown.length).toBeGreaterThan(16);
  expect(new Set(shown.map(({ contentId }) => contentId)).size).toBe(shown.length);
  // `slice(1)` shifts the index by one, so `shown[index]` is the check-in just before `one`.
  shown.slice(1).forEach((one, index) => void expect(one.reminderType).not.toBe(shown[index]!.reminderType));
});

test('An installation chooses the same for the same time, another one something else', () => {
  const days = (seed: string) => {
    // Without this, the second run would find the recent ids of the first and could not choose the
    // same.
    rmSync(folder, { recursive: true, force: true });
    const { clock, select } = start(seed);
    return proactiveMoments.map((moment) => {
      clock.advance(3_600_000);
      return select(moment)?.contentId;
    });
  };
  expect(days('0'.repeat(32))).toEqual(days('0'.repeat(32)));
  expect(days('0'.repeat(32))).not.toEqual(days('1'.repeat(32)));
});

test('Who has the pet on for one moment of the day still hears from it', () => {
  const { clock, state, select } = start();
  let daysOfSilence = 0;
  for (let date = 0; date < 60; date++) {
    // Three asks a day draw on six check-ins. Within days all of a moment are recent, and only the
    // forgetting on a new day brings them back.
    const heard = ['relax', 'relax', 'night'].filter((moment) => select(moment as ProactiveMoment));
    daysOfSilence = heard.length ? 0 : daysOfSilence + 1;
    expect(daysOfSilence).toBeLessThan(2);
    clock.advance(24 * 3_600_000);
  }
  expect(state.current.recentIds.length).toBeLessThanOrEqual(12);
});
