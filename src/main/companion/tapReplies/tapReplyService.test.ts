/*
 * Checks the choice of tap replies through the real service and a state kept in a temporary
 * folder. Each call of `start` opens that state anew, which plays the part of a restart, and
 * deleting the folder plays a fresh installation. The seed is fixed, so the order of replies is
 * the same in each run and rounds can be compared exactly.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { hastyDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import type { TapReplyItem, TapReplyPack } from './tapReplyPack.ts';
import { TapReplyService } from './tapReplyService.ts';
import { openTapReplyState } from './tapReplyState.ts';

/**
 * Ids are padded to 16 hex digits, so they sort as strings in the order of their index. Indexes 0
 * to 2 are invitations, 3 is the hint, and the rest are playful.
 */
const createItem = (index: number): TapReplyItem => ({
  id: `tap_${index.toString(16).padStart(16, '0')}`,
  text: { 'zh-CN': `第${index}下`, en: `Tap number ${index}` },
  replyType: index < 3 ? 'chat_invite' : index === 3 ? 'capability_hint' : 'playful',
});
/**
 * The cast is needed because only the fields that the service reads are filled in; this pack would
 * not pass validation.
 */
const createPack = (packId: string, first: number, length: number) => {
  const items = Array.from({ length }, (_, index) => createItem(first + index));
  return { packId, generatedAt: '2027-01-01T00:00:00Z', items } as TapReplyPack;
};
const pack = createPack('tap-fallback-2027-01-01-000000000000', 0, 24);

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

function start(seed = '0'.repeat(32)) {
  const log = { logInfo() {}, logError() {} };
  const given = { userDataDirectory: folder, clock: new ManualClock(), log, disk: hastyDisk };
  const state = openTapReplyState(given, seed);
  return { state, service: new TapReplyService({ pack, state }) };
}
const tap = (service: TapReplyService, times: number) => Array.from({ length: times }, () => service.next('en').id);
/**
 * Compares each tap with the `distance` taps before it, or with fewer at the start of the list.
 */
const expectNoneTwiceIn = (distance: number, taps: string[]) =>
  taps.forEach((id, index) => void expect(taps.slice(Math.max(0, index - distance), index)).not.toContain(id));

test('Each reply comes once a round, in an order of this installation, also across restarts', () => {
  // Each round of 24 is split into 10 and 14 taps with a restart between them, so a lost state
  // would show up as a repeated reply.
  const rounds = [1, 2, 3].map(() => [...tap(start().service, 10), ...tap(start().service, 14)]);
  for (const round of rounds) expect(new Set(round).size).toBe(24);
  expect(rounds[0]).not.toEqual(rounds[1]);
  // Without the folder everything starts over, and the same seed must lead to the same first
  // round.
  rmSync(folder, { recursive: true });
  expect(tap(start().service, 24)).toEqual(rounds[0]);
  rmSync(folder, { recursive: true });
  expect(tap(start('1'.repeat(32)).service, 24)).not.toEqual(rounds[0]);
});

test('Invitations to chat stay rare, and nothing comes twice within twelve taps', () => {
  const taps = tap(start().service, 24 * 10);
  // Ids below that of item 3 belong to the three invitations.
  const invitations = taps.flatMap((id, index) => (id < createItem(3).id ? [index] : []));
  // Ten rounds with three invitations each.
  expect(invitations).toHaveLength(30);
  // Four other replies must lie between two invitations, so the normal gap is at least 5.
  const gaps = invitations.slice(1).map((tapped, index) => tapped - invitations[index]!);
  // Only at the end of a round, when nothing else is left, may they come closer together.
  expect(gaps.filter((gap) => gap < 5).length).toBeLessThan(4);
  expectNoneTwiceIn(12, taps);
});

test('A new pack begins at once, without what was heard just now', () => {
  const { state, service } = start();
  const heard = tap(service, 12);
  // Holds items 12 to 51, so 12 to 23 are also in the old pack and some may have been heard just
  // now.
  const next = createPack('tap-pack-2027-02-01-000000000000', 12, 40);
  service.activate(next);
  const round = tap(service, 40);
  expect(new Set(round)).toEqual(new Set(next.items.map(({ id }) => id)));
  expectNoneTwiceIn(12, [...heard, ...round]);
  // All 40 replies have been given, yet the cycle is still 0, as it only rises with the tap that
  // starts the next round.
  expect(state.current).toMatchObject({ packId: next.packId, cycle: 0 });
});

test('Whatever lies in the state file, a tap is answered', () => {
  tap(start().service, 3);
  for (const damaged of [
    '{"cut',
    '{}',
    JSON.stringify({ ...start().state.current, remainingIds: ['tap_1', 'tap_1'] }),
  ]) {
    // The first text is not JSON, the second lacks all fields, and the third repeats an id, which
    // the schema refuses.
    writeFileSync(join(folder, 'content/tap-replies/state.json'), damaged);
    expect(tap(start().service, 1)).toHaveLength(1);
  }
});
