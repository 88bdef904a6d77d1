/*
 * Runs the outbox against real files in a temporary folder. The events are plain numbers, so a
 * test can compare lists of what was applied, count the files that were refused and look at what
 * is left in the folder. The helpers write event files and build an outbox whose callbacks fill
 * the shared variables, which are reset before each test.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { Outbox, type OutboxGiven } from './outbox.ts';
import { temporaryFolder } from './temporaryFolder.fixture.ts';

let folder: string;
let applied: number[];
let invalid: number;
beforeEach(() => {
  folder = temporaryFolder();
  applied = [];
  invalid = 0;
});

/**
 * A string is written as it is, which allows broken JSON; anything else is encoded first.
 */
const write = (name: string, content: unknown, into = folder) =>
  writeFileSync(join(into, name), typeof content === 'string' ? content : JSON.stringify(content));
const outbox = (options: Partial<OutboxGiven<number>> = {}) =>
  new Outbox<number>({
    folders: [folder],
    names: /^[\w-]+\.json$/,
    parse: (record) => {
      if (typeof record !== 'number') throw new Error('No number');
      return record;
    },
    order: (a, b) => a.event - b.event,
    apply: () => true,
    onApplied: ({ event }) => applied.push(event),
    onInvalid: () => {
      invalid += 1;
    },
    ...options,
  });

test('events are applied once and go; rubbish goes unread, and what has another name stays', async () => {
  write('a.json', 1);
  // One digit and 16,383 spaces are exactly the permitted 16,384 bytes; the next file is one byte
  // longer and is refused.
  write('b.json', `2${' '.repeat(16_383)}`);
  write('c.json', `3${' '.repeat(16_384)}`);
  write('d.json', '{"half');
  write('e.json.tmp', 5);
  write('secret', 6);
  symlinkSync(join(folder, 'secret'), join(folder, 'f.json'));
  mkdirSync(join(folder, 'g.json'));
  // Opening a pipe that has no writer can block forever, so this also shows that the outbox does
  // not hang on one.
  execFileSync('mkfifo', [join(folder, 'h.json')]);
  const box = outbox();
  for (const _ of [1, 2, 3]) await box.pass();
  // Refused are c, d, f, g and h. The folder g.json cannot be deleted and stays, yet three passes
  // count it only once.
  expect([applied.sort(), invalid]).toEqual([[1, 2], 5]);
  expect(readdirSync(folder).sort()).toEqual(['e.json.tmp', 'g.json', 'secret']);
  // Only the link was deleted; the file that it points to was neither applied nor changed.
  expect(readFileSync(join(folder, 'secret'), 'utf8')).toBe('6');
});

test('a pass takes a hundred; those that nobody can take yet wait and hold up no other', async () => {
  let isThere = false;
  const apply = ({ event }: { event: number }) => {
    if (event < 150 && !isThere) throw Object.assign(new Error(), { runtimeCode: 'DEPENDENCY_UNAVAILABLE' });
    // Event 200 changes nothing: its file goes, but it is not reported as applied.
    return event !== 200;
  };
  for (let event = 0; event < 150; event++) write(`${event}.json`, event);
  const box = outbox({ apply });
  // The first pass gets a full batch of 100 and announces more, the second only the remaining 50.
  // None can be applied yet, so all 150 files stay.
  expect([await box.pass(), await box.pass()]).toEqual([true, false]);
  for (let event = 150; event < 250; event++) write(`${event}.json`, event);
  await box.pass();
  // Of the 100 new events all but number 200 are reported, although 150 older ones are still
  // waiting.
  expect([applied.length, readdirSync(folder).length]).toEqual([99, 150]);
  isThere = true;
  // Waiting events are also taken a hundred at a time, so 150 need two passes.
  await box.pass();
  await box.pass();
  expect([new Set(applied).size, readdirSync(folder).length, invalid]).toEqual([249, 0, 0]);
});

test('a folder that was quiet is looked into again as soon as something arrives', async () => {
  const box = outbox();
  for (let event = 0; event < 20; event++) {
    // Between none and three idle passes come before each file, so it arrives both while the
    // folder is still being looked into and after it has been found quiet.
    for (let pass = 0; pass < event % 4; pass++) await box.pass();
    write(`${event}.json`, event);
    await box.pass();
    expect(applied.at(-1)).toBe(event);
  }
});

test('applications: the oldest of all folders come first, and a bad folder is told once', async () => {
  // The first becomes a real folder, the second is never made and counts as empty, and the third
  // is a link, which is refused.
  const others = ['wps', 'gone', 'linked'].map((name) => join(folder, name));
  mkdirSync(others[0] ?? '');
  symlinkSync(tmpdir(), others[2] ?? '');
  for (let event = 0; event < 150; event++) {
    const into = event % 2 ? folder : others[0];
    write(`${event}.json`, event, into);
    // Higher numbers are older: 149 gets the time 4851 and 0 gets 5000.
    utimesSync(join(into ?? '', `${event}.json`), 5000 - event, 5000 - event);
  }
  const unusable: string[] = [];
  const box = outbox({
    folders: [folder, ...others],
    refusesLinks: true,
    oldestFirst: true,
    onUnusable: (path) => unusable.push(path),
  });
  await box.pass();
  // The oldest hundred are 50 to 149. Age only chooses them; within the pass they are applied in
  // the order of their numbers.
  expect(applied).toEqual(Array.from({ length: 100 }, (_, index) => index + 50));
  await box.pass();
  // The second pass uses up the 50 files already listed. Only the third lists the folders again
  // and meets the bad one a second time, without telling it again.
  await box.pass();
  expect([applied.length, unusable]).toEqual([150, [others[2]]]);
});

test('where writers cannot rename, what is half written gets a second look, and no third', async () => {
  write('a.json', '');
  write('b.json', '12,');
  write('c.json', '"no event"');
  const box = outbox({ writtenInPlace: [folder] });
  await box.pass();
  // The third file is complete JSON but no number, so it is refused at once. The other two cannot
  // be parsed yet and are left for one more pass.
  expect([readdirSync(folder), invalid]).toEqual([['a.json', 'b.json'], 1]);
  write('a.json', 12);
  await box.pass();
  // The first was finished in the meantime and is applied; the second is still broken and is now
  // refused, which makes two.
  expect([readdirSync(folder), applied, invalid]).toEqual([[], [12], 2]);
});
