/*
 * Exercises folder swaps on a real temporary folder made afresh for each test. The state of the
 * disk is the measure of success: which text the files hold and which names lie beside the folder.
 * Builds and swaps share one disk object, so a disk that dies can interrupt either.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { Disk } from './disk.ts';
import { MortalDisk } from './mortalDisk.fixture.ts';
import { mendSwap, swapFolder } from './swapFolder.ts';
import { temporaryFolder } from './temporaryFolder.fixture.ts';

let root: string;
let folder: string;
beforeEach(() => {
  root = temporaryFolder();
  folder = join(root, 'plugin');
});

const files = ['manifest.json', 'hooks.json'];
const build = (content: string, disk: Disk) => (next: string) => {
  disk.createFolder(next);
  for (const name of files) disk.write(join(next, name), content, 0o600);
};
/**
 * A set shows mixtures: files from both builds give two entries, and a missing file throws.
 */
const content = () => new Set(files.map((name) => readFileSync(join(folder, name), 'utf8')));
const swap = (text: string, disk = new MortalDisk(), settle?: () => void) =>
  swapFolder(folder, build(text, disk), { disk, settle });

test('killed at any step, the folder is whole and either old or new; the next swap clears up', async () => {
  let kills = 0;
  // Ends with the first round whose disk survives the whole swap.
  for (let isKilled = true; isKilled; kills++) {
    await swap('old');
    const disk = new MortalDisk(kills);
    await swap('new', disk).catch(() => {});
    isKilled = disk.isDead;
    // Works on the system disk, because the other one may be dead.
    mendSwap(folder);
    expect([new Set(['old']), new Set(['new'])]).toContainEqual(content());
    expect(readdirSync(root)).toEqual(['plugin']);
  }
  expect(kills).toBeGreaterThan(9);
});

test('what does not settle brings the old folder back, or none if there was none', async () => {
  const fail = () => {
    // Settling comes after the renames, so the new files are already in place. A mismatch here
    // would reject with another message and fail the test below.
    expect(content()).toEqual(new Set(['new']));
    throw new Error('No such setting');
  };
  await expect(swap('new', undefined, fail)).rejects.toThrow('No such setting');
  expect(readdirSync(root)).toEqual([]);
  await swap('old');
  await expect(swap('new', undefined, fail)).rejects.toThrow('No such setting');
  expect(content()).toEqual(new Set(['old']));
  expect(readdirSync(root)).toEqual(['plugin']);
});

test('a link in the place is neither followed nor replaced, and a swap under way is no leftover', async () => {
  const elsewhere = join(root, 'of the user');
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, folder);
  await expect(swap('new')).rejects.toThrow('not ours');
  expect([lstatSync(folder).isSymbolicLink(), existsSync(elsewhere)]).toEqual([true, true]);
  rmSync(folder);
  await swapFolder(folder, async (next) => {
    build('new', new MortalDisk())(next);
    // The unfinished folder already bears the id of the running swap. Were it removed here, the
    // swap would have nothing to put in place.
    mendSwap(folder);
  });
  expect(content()).toEqual(new Set(['new']));
});
