/*
 * Runs the launched application on an in-memory desktop and drives it as its pages would, by
 * invoking channels and reading what the pet page received. The home folder is a real temporary
 * one, so that dropped files are truly moved. Each test gets its own desktop and home, and the
 * pushes heard by a page pile up during the test.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { petNameIn } from '../../shared/values.ts';
import { MemoryDesktop } from '../../shell/memory/index.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { launch } from '../startup/launch.ts';

let home: string;
let desktop: MemoryDesktop;
beforeEach(async () => {
  home = temporaryFolder();
  // The archive test writes its files here, and `writeFileSync` does not create missing folders.
  mkdirSync(join(home, 'Desktop'));
  desktop = new MemoryDesktop({ home, appPath: join(import.meta.dirname, '../../..') });
  await launch(desktop, {});
});
afterEach(async () => {
  desktop.app.quit();
  // Waits for the application to end with code 0, so that one test's application is gone before
  // the next is launched and an unclean end fails the test.
  await expect.poll(() => desktop.app.ended).toBe(0);
});

const pet = () => desktop.windows.find('pet').page;
/**
 * Each entry is a pair of channel and payload, in the order of arrival, so `at(-1)` is the latest
 * push.
 */
const heard = (channel: string) => pet().received.filter(([name]) => name === channel);

async function openSettings() {
  await pet().invoke('window:openSettings');
  return desktop.windows.find('settings').page;
}

test('a nameless pet gets its old name back, and a new character comes when the other has landed', async () => {
  const settings = await openSettings();
  await settings.invoke('pet:setName', '  ');
  expect(heard('pet:nameChanged')).toEqual([['pet:nameChanged', '绒绒团']]);
  // The lift must be under way when the character changes, or there would be no toss for
  // `pet:setCharacter` to end.
  expect(await pet().invoke('window:beginPetLift', { mode: 'toss' })).toMatchObject({ started: true });
  const brindel = { characterId: 'brindel', petName: '莓果果' };
  expect(await settings.invoke('pet:setCharacter', 'brindel')).toEqual(brindel);
  const told = pet().received.map(([channel, payload]) => [channel, (payload as { phase?: string }).phase]);
  // The last two pushes prove the order: the toss goes idle first, and only then does the page
  // hear of the new character.
  expect(told.slice(-2)).toEqual([
    ['pet:tossStateChanged', 'idle'],
    ['pet:characterChanged', undefined],
  ]);
  // The settings page made the changes but hears none of these pushes; it has the answers to its
  // own calls.
  expect(settings.received).toEqual([]);
});

test('a name that nobody has changed speaks the language of the interface, and stays stored as it was', async () => {
  const settings = await openSettings();
  await settings.invoke('language:set', 'en');
  // In English this is the default name, so it is stored as `绒绒团`; after the switch to Chinese the
  // same text is a name of the user's own and is stored as typed.
  await settings.invoke('pet:setName', 'Little Tuftling');
  await settings.invoke('language:set', 'zh');
  await settings.invoke('pet:setName', 'Little Tuftling');
  expect(heard('pet:nameChanged').map(([, name]) => name)).toEqual(['绒绒团', 'Little Tuftling']);
  // The stored default is translated only for the character it belongs to: `mossbell` shows it in
  // English, while for `brindel` it is an ordinary name and stays.
  expect(petNameIn('en', 'mossbell', '绒绒团')).toBe('Little Tuftling');
  expect(petNameIn('en', 'brindel', '绒绒团')).toBe('绒绒团');
});

test('a pet that may not be lifted stays where it is', async () => {
  const settings = await openSettings();
  await settings.invoke('pet:setTossEnabled', false);
  const { x, y } = desktop.windows.find('pet').getBounds();
  const refused = { started: false, position: [x, y], stage: null };
  expect(await pet().invoke('window:beginPetLift', { mode: 'burrow' })).toEqual(refused);
  expect(heard('pet:tossEnabledChanged').at(-1)).toEqual(['pet:tossEnabledChanged', false]);
});

test('whatever is dropped gets an answer, and the drop target tells the pet', async () => {
  const drop = (...paths: unknown[]) => pet().invoke('desktop:archiveDropped', paths);
  const nothing = { folderName: '绒绒团收纳箱', movedCount: 0, renamedCount: 0 };
  // A string is no list and has no items to count, yet one failure is reported, so the answer does
  // not look like a success.
  expect(await pet().invoke('desktop:archiveDropped', 'a')).toEqual({
    ...nothing,
    failedCount: 1,
    errorCode: 'INVALID_SOURCE',
  });
  // The relative path `b` spoils the whole list, so the two absolute paths count as failed too.
  expect(await drop('/a', 'b', '/c')).toMatchObject({ failedCount: 3, errorCode: 'INVALID_SOURCE' });
  expect(await drop(...Array(25).fill('/a'))).toMatchObject({ failedCount: 25, errorCode: 'TOO_MANY_ITEMS' });

  const desk = join(home, 'Desktop');
  // The two names differ only in the trailing space, so a path that was trimmed on the way would
  // move the wrong file.
  for (const name of ['note', 'note ']) writeFileSync(join(desk, name), name);
  const { page } = desktop.windows.find('pet-drop');
  const moved = { ...nothing, movedCount: 1, failedCount: 0 };
  expect(await page.invoke('desktop:archiveDropped', [join(desk, 'note ')])).toEqual(moved);
  expect(readdirSync(join(desk, nothing.folderName))).toEqual(['note ']);
  // Just one push is heard although four drops were made: the three from the pet page got their
  // result as the answer alone.
  expect(heard('pet:desktopArchiveResult')).toEqual([['pet:desktopArchiveResult', moved]]);
});
