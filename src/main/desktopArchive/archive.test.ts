/*
 * Runs the archiving against real temporary folders, since the outcome depends on what the file
 * system does when files, folders and links want the same name. Some tests go through drop, which
 * calls archiveDesktopItems directly; one uses the adapter for its queue, one the bare move, and
 * one a child process that gets killed. Items are told apart by content, so everything() before
 * and after shows that nothing was lost, replaced or doubled, whatever the names became. It lists
 * the archive folder, so that folder must exist first.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { archiveDesktopItems } from './archive.ts';
import { DesktopArchiveAdapter } from './desktopArchiveAdapter.ts';
import { moveWithoutReplacing } from './moveWithoutReplacing.ts';

const folderName = '收纳箱';
let desktop: string;
let archive: string;
beforeEach(() => {
  // A new desktop for each test. The archive path is only worked out here, so a test can leave it
  // missing, make it a folder or put something else there.
  desktop = temporaryFolder();
  archive = join(desktop, folderName);
});

/** Puts a file, a folder with a file in it, or a link there; each can be told from all others by its content. */
function put(path: string, kind: 'file' | 'folder' | 'link' = 'file', content = path): void {
  // The flag wx makes the write fail when the path exists, so a mistake in the setup cannot
  // overwrite an item unnoticed.
  if (kind === 'file') writeFileSync(path, content, { flag: 'wx' });
  else if (kind === 'link') symlinkSync(content, path);
  else {
    mkdirSync(path);
    writeFileSync(join(path, 'inside'), content);
  }
}

function contentOf(path: string): string {
  const stats = lstatSync(path);
  // A link counts by its target text and is not followed, so one that leads nowhere can be
  // compared too.
  if (stats.isSymbolicLink()) return readlinkSync(path);
  return readFileSync(stats.isDirectory() ? join(path, 'inside') : path, 'utf8');
}

/** What lies on the desktop and in the archive folder, by content. */
function everything(): string[] {
  const names = readdirSync(desktop).filter((name) => name !== folderName);
  return [...names.map((name) => join(desktop, name)), ...readdirSync(archive).map((name) => join(archive, name))]
    .map(contentOf)
    .sort();
}

/**
 * join tidies the path, so './a' becomes the same path as 'a', while a space at the end of a name
 * survives.
 */
const drop = (...names: string[]) =>
  archiveDesktopItems({ desktopPath: desktop, folderName, sourcePaths: names.map((name) => join(desktop, name)) });

test('everything that is dropped gets a name of its own in the folder', async () => {
  const names = ['notes.txt', 'a.tar.gz', '.profile', '照片 ', 'notes.txt ', 'v1.2.', 'new\nline'];
  for (const name of names) put(join(desktop, name));
  mkdirSync(archive);
  put(join(archive, 'notes.txt'));
  // With notes.txt and notes (2).txt taken, the dropped notes.txt becomes notes (3).txt. Only the
  // last extension is split off, so a.tar.gz becomes a.tar (2).gz, and .profile, which has none,
  // gets its number at the end.
  put(join(archive, 'notes (2).txt'), 'folder');
  put(join(archive, 'a.tar.gz'), 'link', '/nowhere');
  put(join(archive, '.profile'));
  const before = everything();
  expect(await drop(...names)).toEqual({ folderName, movedCount: 7, renamedCount: 3, failedCount: 0 });
  expect(readdirSync(desktop)).toEqual([folderName]);
  expect(readdirSync(archive)).toEqual(
    expect.arrayContaining([
      'notes (3).txt',
      'a.tar (2).gz',
      '.profile (2)',
      '照片 ',
      'notes.txt ',
      'v1.2.',
      'new\nline',
    ]),
  );
  // The content is the path it was created with, so this shows that the name with the space was
  // not mixed up with notes.txt.
  expect(contentOf(join(archive, 'notes.txt '))).toBe(join(desktop, 'notes.txt '));
  expect(everything()).toEqual(before);
});

// In each row 'a' is fine and comes first. It must stay all the same, because all sources are
// checked before the first move.
test.each<[string, string[], string]>([
  ['the folder itself', ['a', folderName], 'INVALID_SOURCE'],
  ['the same thing twice', ['a', 'b', './a'], 'INVALID_SOURCE'],
  ['something that is not there', ['a', 'a '], 'INVALID_SOURCE'],
  ['something from inside another folder', ['a', 'b/inside'], 'SOURCE_NOT_ON_DESKTOP'],
  ['something from elsewhere', ['a', '../b'], 'SOURCE_NOT_ON_DESKTOP'],
])('with %s among them, nothing is moved', async (_name, names, errorCode) => {
  put(join(desktop, 'a'));
  put(join(desktop, 'b'), 'folder');
  mkdirSync(archive);
  const failedCount = names.length;
  expect(await drop(...names)).toEqual({ folderName, movedCount: 0, renamedCount: 0, failedCount, errorCode });
  expect(readdirSync(archive)).toEqual([]);
});

test.each(['file', 'link'] as const)('a %s with the name of the folder is not taken for one', async (kind) => {
  put(join(desktop, 'a'));
  // For the link the text is a real folder, so following it would find a directory. ensureFolder
  // looks at the link itself and refuses.
  put(archive, kind, tmpdir());
  expect(await drop('a')).toMatchObject({ movedCount: 0, failedCount: 1, errorCode: 'DESTINATION_UNAVAILABLE' });
  expect(readdirSync(desktop)).toContain('a');
});

test('what cannot be moved stays, and the others are moved', async () => {
  // 255 is the usual limit for a name. Its first choice is taken, and ' (2)' would make it 259
  // long, so the move throws and counts as failed; 'b' after it still gets its turn.
  const longest = 'x'.repeat(255);
  for (const name of ['a', longest, 'b']) put(join(desktop, name));
  mkdirSync(archive);
  put(join(archive, longest), 'folder');
  expect(await drop('a', longest, 'b')).toMatchObject({ movedCount: 2, failedCount: 1, errorCode: 'MOVE_FAILED' });
  expect(readdirSync(desktop).sort()).toEqual([longest, folderName].sort());
});

const kinds = ['file', 'folder', 'link'] as const;

// The platform is passed in, so both ways of moving run on whatever system the tests run on.
test.each(['linux', 'win32'] as const)('on %s, of all that want one name at once one gets it', async (platform) => {
  mkdirSync(archive);
  const names = Array.from({ length: 24 }, (_, index) => `${index}`);
  for (const [index, name] of names.entries()) put(join(desktop, name), kinds[index % 3]);
  const before = everything();
  // All 24 moves are started before one is awaited. The losers must answer false: if one threw,
  // Promise.all would reject.
  const moves = names.map((name) => moveWithoutReplacing(join(desktop, name), join(archive, 'wanted'), platform));
  expect((await Promise.all(moves)).filter(Boolean)).toHaveLength(1);
  expect(everything()).toEqual(before);
});

test('drops that overlap file each thing away once', async () => {
  const adapter = new DesktopArchiveAdapter({
    resolveDesktopPath: () => desktop,
    storeDesktopArchiveFolderName() {},
    setDesktopArchiveActive() {},
  });
  mkdirSync(archive);
  // The dropped names look like those the numbering makes up. 图.png is taken and becomes 图
  // (2).png, so the dropped 图 (2).png has to become 图 (2) (2).png.
  const names = Array.from({ length: 30 }, (_, index) => (index ? `图 (${index + 1}).png` : '图.png'));
  put(join(archive, '图.png'));
  put(join(archive, '图 (3).png'), 'folder');
  for (const [index, name] of names.entries()) put(join(desktop, name), kinds[index % 3]);
  const before = everything();
  const drops = [...names, ...names].map((name) =>
    adapter.archiveDroppedItems({ folderName, sourcePaths: [join(desktop, name)] }),
  );
  const codes = (await Promise.all(drops)).map(({ errorCode }) => errorCode);
  // Every name is requested twice. The second request runs after the first has moved the item, and
  // so finds no source.
  expect(codes).toEqual([...names.map(() => undefined), ...names.map(() => 'INVALID_SOURCE')]);
  expect(readdirSync(desktop)).toEqual([folderName]);
  expect(everything()).toEqual(before);
});

test('when the process is killed, everything is still there once', async () => {
  const module = JSON.stringify(join(import.meta.dirname, 'archive.ts'));
  mkdirSync(archive);
  const contents: string[] = [];
  for (let round = 0; round < 4; round++) {
    const names = Array.from({ length: 20 }, (_, index) => `${index % 10}${index < 10 ? '' : '.txt'}`);
    for (const [index, name] of names.entries()) {
      // What the killed round left on the desktop is offered again with its old content, so it
      // must not be counted twice.
      if (readdirSync(desktop).includes(name)) continue;
      put(join(desktop, name), kinds[index % 3], `${round} ${name}`);
      contents.push(`${round} ${name}`);
    }
    const request = { desktopPath: desktop, folderName, sourcePaths: names.map((name) => join(desktop, name)) };
    const program = `import { archiveDesktopItems } from ${module}; await archiveDesktopItems(${JSON.stringify(request)})`;
    const child = spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: 'ignore' });
    // On a busy machine it may have ended before it is killed.
    const ended = once(child, 'exit');
    const inArchive = readdirSync(archive).length;
    // Waits for 3, 7, 11 and then 15 new items, so that the kill comes at different points. There
    // are 20 to move in each round, so the count can be reached.
    while (readdirSync(archive).length < inArchive + 3 + round * 4) await pause(1);
    child.kill('SIGKILL');
    await ended;
    // A move that was under way may still come to its end.
    await expect.poll(everything).toEqual(contents.toSorted());
  }
});
