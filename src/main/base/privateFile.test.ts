/*
 * Checks in which order `writePrivateFile` touches the disk and what is left when it is
 * interrupted, then how `putAside` finds free names. The files are real ones in a new folder for
 * each test. `MortalDisk` stands between: it records the steps, can have single methods replaced
 * to make them fail, and dies at the step that its number decides.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { MortalDisk } from './mortalDisk.fixture.ts';
import { putAside, writePrivateFile } from './privateFile.ts';
import { temporaryFolder } from './temporaryFolder.fixture.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, 'state.json');
});

const read = (path: string) => readFileSync(path, 'utf8');

test('content is on the disk before the name points to it, and the name before the write counts as done', () => {
  writePrivateFile(file, 'old');
  const disk = new MortalDisk();
  writePrivateFile(file, 'new', { backup: true, disk });
  // Modes and folder creation are left out, since the order of the other steps is what keeps the
  // content whole.
  const order = disk.steps.filter((step) => !step.startsWith('setMode') && !step.startsWith('createFolder'));
  // Flushing comes before each rename, or a crash could leave a name that points to incomplete
  // content. The old file is copied, not renamed, so that its name never goes missing.
  expect(order.slice(0, -1)).toEqual([
    'write state.json.tmp',
    'flush state.json.tmp',
    'copy state.json state.json.bak.tmp',
    'flush state.json.bak.tmp',
    'rename state.json.bak.tmp state.json.bak',
    'rename state.json.tmp state.json',
  ]);
  expect(order.at(-1)).toMatch(/^flushFolder /);
  expect([read(file), read(`${file}.bak`)]).toEqual(['new', 'old']);
  expect([file, `${file}.bak`].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o600]);
});

test('killed at any step, the file and its backup are whole, and the next write succeeds', () => {
  writePrivateFile(file, 'one', { backup: true });
  writePrivateFile(file, 'two', { backup: true });
  let kills = 0;
  // Each round dies later than the one before, until a write gets through and ends the loop.
  for (let isKilled = true; isKilled; kills++) {
    const disk = new MortalDisk(kills);
    try {
      writePrivateFile(file, 'three', { backup: true, disk });
    } catch {}
    isKilled = disk.isDead;
    // The last rename decides: killed before it the file still holds "two", after it "three". The
    // backup changes earlier, from "one" to "two".
    expect(['two', 'three']).toContain(read(file));
    expect(['one', 'two']).toContain(read(`${file}.bak`));
    // These writes must cope with leftovers of the killed one, and they restore the start for the
    // next round: "two" with "one" as its backup.
    writePrivateFile(file, 'one');
    writePrivateFile(file, 'two', { backup: true });
    expect(readdirSync(folder).sort()).toEqual(['state.json', 'state.json.bak']);
  }
  // Guards against a disk that never dies, with which the loop would end at once and prove
  // nothing.
  expect(kills).toBeGreaterThan(8);
});

test('a write that fails changes nothing and leaves nothing behind, not even in a folder that is not ours', () => {
  const failing = new MortalDisk();
  // The first rename is that of the backup, so both temporary files exist when it fails and both
  // have to be removed.
  failing.rename = () => {
    throw new Error('No space left');
  };
  writePrivateFile(file, 'old');
  expect(() => writePrivateFile(file, 'new', { backup: true, disk: failing })).toThrow('No space left');
  const taken = join(folder, 'taken.tmp');
  writeFileSync(taken, 'of somebody else');
  // The temporary file is created before the `try` of `writePrivateFile`, so this failure does not
  // lead to the removal of a file that was there already.
  expect(() => writePrivateFile(file, 'new', { temporary: taken, folder: 'leave' })).toThrow('EEXIST');
  expect(readdirSync(folder).sort()).toEqual(['state.json', 'taken.tmp']);
  expect([read(file), read(taken)]).toEqual(['old', 'of somebody else']);
});

test('a write-protected file can be replaced: its successor is protected once it is written', () => {
  const disk = new MortalDisk();
  // While it is written the file has 0o444 | 0o600, which is 0o644; the final mode is set after
  // the flush.
  let isWritable = false;
  // Flushing opens the file again, which the system forbids to all but root.
  disk.flush = (path) => {
    isWritable = (statSync(path).mode & 0o200) !== 0;
  };
  writePrivateFile(file, 'new', { mode: 0o444, disk });
  expect([isWritable, statSync(file).mode & 0o777]).toEqual([true, 0o444]);
});

test('unreadable files are put aside under names of their own', () => {
  // A time that stands still makes the names collide, so the second and third file need "-1" and
  // "-2".
  const now = () => 1700;
  writePrivateFile(file, 'first');
  putAside(file, { now, keep: true });
  expect(read(file)).toBe('first');
  putAside(file, { now });
  writePrivateFile(file, 'second');
  putAside(file, { now });
  expect(Object.fromEntries(readdirSync(folder).map((name) => [name, read(join(folder, name))]))).toEqual({
    'state.corrupt-1700.json': 'first',
    'state.corrupt-1700-1.json': 'first',
    'state.corrupt-1700-2.json': 'second',
  });
});
