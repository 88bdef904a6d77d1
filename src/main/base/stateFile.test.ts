/*
 * Drives `StateStore` and `StateFile` against real files and compares the state in memory with
 * what a new start reads back. `openNest` plays such a start: it loads the file, or begins with an
 * empty nest, and puts a store around it, so calling it again shows what really reached the disk.
 * `MortalDisk` supplies the failures and the deaths. The clock stands at 1700 throughout, which
 * makes the stamps and the names of damaged files predictable.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { z } from 'zod';
import { ManualClock } from '../../shared/clock.ts';
import { MortalDisk } from './mortalDisk.fixture.ts';
import { StateFile, type StateFileGiven, StateStore } from './stateFile.ts';
import { temporaryFolder } from './temporaryFolder.fixture.ts';

/**
 * The limit of three eggs matters: the first test goes beyond it to get a state that cannot be
 * read again.
 */
const nest = z.strictObject({
  revision: z.int().min(0),
  updatedAt: z.iso.datetime(),
  eggs: z.array(z.string()).max(3),
});
type Nest = z.infer<typeof nest>;

let folder: string;
let path: string;
let troubles: string[];
beforeEach(() => {
  folder = temporaryFolder();
  path = join(folder, 'nest.json');
  troubles = [];
});

const clock = new ManualClock(1700);
const openFile = (options: Partial<StateFileGiven<Nest>> = {}) =>
  new StateFile<Nest>({
    path,
    // Throws for text that is not JSON, such as "x", and for JSON of another shape, such as "[]";
    // both count as damaged.
    parse: (text) => nest.parse(JSON.parse(text)),
    report: (trouble) => troubles.push(trouble),
    clock,
    ...options,
  });

function openNest(options: Partial<StateFileGiven<Nest>> = {}) {
  const file = openFile(options);
  const state = file.load()?.content ?? { revision: 0, updatedAt: '1970-01-01T00:00:00.000Z', eggs: [] };
  // True as soon as one egg is gone, which the backup must then not keep either.
  const mustForget = (before: Nest, after: Nest) => before.eggs.some((egg) => !after.eggs.includes(egg));
  return new StateStore({ file, state, clock, mustForget });
}
/**
 * `push` answers the new length, and `update` passes that on: hence the 1 in the first test.
 */
const lay = (egg: string) => (draft: Nest) => draft.eggs.push(egg);
const take = (egg: string) => (draft: Nest) => {
  draft.eggs = draft.eggs.filter((other) => other !== egg);
};
const stored = (name = 'nest.json') => readFileSync(join(folder, name), 'utf8');

test('a change is on the disk with its stamp, or it never happened', () => {
  const store = openNest();
  // The change that answers false leaves the revision at 1.
  expect([store.update(lay('a')), store.update(() => false), store.current]).toEqual([
    1,
    false,
    { revision: 1, updatedAt: '1970-01-01T00:00:01.700Z', eggs: ['a'] },
  ]);
  const before = store.current;
  // One failure for each stage: the change throws after it has altered the draft, the result has 1
  // + 3 eggs, and the disk refuses the flush.
  const failures: [string, (draft: Nest) => unknown, Partial<StateFileGiven<Nest>>][] = [
    ['fails half-way', (draft) => [draft.eggs.pop(), expect.fail('Dropped')], {}],
    ['could not be read again', (draft) => draft.eggs.push('b', 'c', 'd'), {}],
    ['finds no room', lay('b'), { disk: Object.assign(new MortalDisk(), { flush: () => expect.fail('Disk full') }) }],
  ];
  for (const [name, change, options] of failures) {
    const nextStore = openNest(options);
    expect(() => nextStore.update(change), name).toThrow();
    expect([name, nextStore.current, openNest().current]).toEqual([name, before, before]);
  }
  // Only the failed flush is reported, since the other two changes are refused before anything is
  // written.
  expect([troubles, readdirSync(folder)]).toEqual([['not written'], ['nest.json']]);
});

test('killed at any step, the next start has the old state or the new, and no backup knows what was forgotten', () => {
  const lives: [string, () => void, (draft: Nest) => unknown][] = [
    ['a change', () => {}, lay('c')],
    ['something taken out', () => {}, take('b')],
    ['a damaged file', () => writeFileSync(path, 'x'), lay('c')],
  ];
  for (const [name, happen, change] of lives) {
    let kills = 0;
    for (let isKilled = true; isKilled; kills++) {
      // Every round builds the same history from nothing, so that only the step of the kill
      // differs.
      rmSync(folder, { recursive: true });
      openNest().update(lay('a'));
      openNest().update(lay('b'));
      // After two writes the backup would hold "a" alone. This one brings "b" into it, or the
      // check for forgotten eggs would have nothing to find.
      openNest().update(() => {});
      happen();
      // For the damaged file this is what the backup gives.
      const old = openNest().current;
      const disk = new MortalDisk(kills);
      const store = openNest({ disk });
      try {
        store.update(change);
      } catch {}
      isKilled = disk.isDead;
      const { eggs } = openNest().current;
      const changed = structuredClone(old);
      change(changed);
      // A killed update may have left either state, a completed one only the new. Name and number
      // are compared along to show which round failed.
      expect([name, kills, isKilled ? [old.eggs, changed.eggs] : [changed.eggs]]).toEqual([
        name,
        kills,
        expect.arrayContaining([eggs]),
      ]);
      // Once a start no longer sees "b", the backup must be rid of it too, at whatever step the
      // kill came.
      if (!eggs.includes('b')) expect(stored('nest.json.bak'), `${name}, ${kills}`).not.toContain('"b"');
    }
    expect(kills).toBeGreaterThan(8);
  }
});

test('what cannot be read stays under another name, once, and never becomes the backup', () => {
  openNest().update(lay('a'));
  openNest().update(lay('b'));
  const backup = stored('nest.json.bak');
  writeFileSync(path, 'damaged');
  const disk = new MortalDisk();
  const store = openNest({ disk });
  // Loading falls back to the backup and moves nothing yet.
  expect([store.current.eggs, readdirSync(folder)]).toEqual([['a'], ['nest.json', 'nest.json.bak']]);
  disk.rename = () => expect.fail('Disk full');
  for (let attempt = 0; attempt < 3; attempt++) expect(() => store.update(lay('c'))).toThrow('Disk full');
  // Three failed attempts leave one copy, not three, and the damaged file is still in its place.
  expect([stored(), stored('nest.corrupt-1700.json'), readdirSync(folder).length]).toEqual(['damaged', 'damaged', 3]);
  // Here the damaged file is replaced without another copy, and the good backup is not overwritten
  // with it.
  openNest({ keepsDamaged: false }).update(lay('c'));
  expect([openNest().current.eggs, stored('nest.json.bak'), readdirSync(folder).length]).toEqual([
    ['a', 'c'],
    backup,
    3,
  ]);

  // With no readable backup either, loading itself moves the file aside, under "-1" because the
  // first name is taken.
  for (const name of ['nest.json', 'nest.json.bak']) writeFileSync(join(folder, name), '[]');
  expect([openNest().current.eggs, readdirSync(folder)]).toEqual([
    [],
    ['nest.corrupt-1700-1.json', 'nest.corrupt-1700.json', 'nest.json.bak'],
  ]);
});

test('a deleted file means a new beginning, except where the backup stands in; too long a file is damaged', () => {
  openNest().update(lay('a'));
  openNest().update(lay('b'));
  // One less than the file needs. The backup has an egg fewer and still fits.
  const longest = stored().length - 1;
  expect(openFile({ maxBytes: longest }).load()).toMatchObject({ isBackup: true, content: { eggs: ['a'] } });
  rmSync(path);
  // By default the backup is ignored when the file is gone, so that deleting it really starts
  // afresh.
  expect([openFile().exists(), openFile().load()]).toEqual([false, undefined]);
  const survivor = openFile({ outlivesDeletion: true });
  expect([survivor.exists(), survivor.load()]).toMatchObject([true, { isBackup: true, content: { eggs: ['a'] } }]);
});
