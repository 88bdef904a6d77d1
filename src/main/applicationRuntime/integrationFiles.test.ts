/*
 * Exercises the file access of the terminal integration on a real temporary folder that plays the
 * user's home, with one folder inside it as our own. The tests cover the modes of what is written,
 * the refusal of unexpected kinds of files, and the way back after a failed change.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { IntegrationFiles } from './integrationFiles.ts';

let home: string;
let own: string;
let files: IntegrationFiles;
beforeEach(() => {
  home = temporaryFolder();
  // A known mode other than 0700 shows later whether a write has closed the home folder by
  // mistake.
  chmodSync(home, 0o755);
  own = join(home, '.vantrel-pal/shell');
  files = new IntegrationFiles('terminal', { own: [own] });
});

const modeOf = (path: string) => statSync(path).mode & 0o777;

test('our own folders are closed to others, and the folders of others keep their mode', () => {
  files.writeIntegrationFileAtomic(join(home, '.profile'), 'mine', 0o644);
  // `deep` lies below our own folder, so it is created with 0700, and the file gets the default
  // 0600.
  files.writeIntegrationFileAtomic(join(own, 'deep/script'), 'ours');
  expect([home, join(home, '.profile'), join(own, 'deep'), join(own, 'deep/script')].map(modeOf)).toEqual([
    0o755, 0o644, 0o700, 0o600,
  ]);
  // The exact list also proves that no temporary file stayed behind.
  expect(readdirSync(home).sort()).toEqual(['.profile', '.vantrel-pal']);
});

test('links, folders, huge files and other encodings are refused and stay as they are', () => {
  const secret = join(home, 'secret');
  writeFileSync(secret, 'secret');
  const link = join(home, 'link');
  symlinkSync(secret, link);
  const latin = join(home, 'latin');
  // This is "café" in Latin-1. In UTF-8 the byte 0xe9 must be followed by two more, so strict
  // decoding fails.
  writeFileSync(latin, Buffer.from([0x63, 0x61, 0x66, 0xe9]));
  const linkedFolder = join(home, 'linked');
  symlinkSync(home, linkedFolder);

  // One pattern covers the terminal's three messages, for files, folders and removals.
  const refused = /must be a (bounded )?(regular file|real directory)/;
  // The optional read must throw for a link as well, since null is kept for missing files.
  // `secret` has six bytes, one more than the limit of 5.
  for (const attempt of [
    () => files.readBoundedFile(link, 100),
    () => files.readOptionalBoundedText(link, 100),
    () => files.readBoundedFile(home, 100),
    () => files.readBoundedFile(secret, 5),
    () => files.readBoundedText(latin, 100),
    () => files.removeIntegrationFile(link),
    () => files.removeIntegrationFile(linkedFolder),
    () => files.writeIntegrationFileAtomic(join(linkedFolder, 'new'), ''),
    () => files.preparePrivateDirectory(secret),
  ]) {
    expect(attempt).toThrow(refused);
  }
  // `linked` points to the home folder, so a write through it would show up here as `new`.
  expect(readdirSync(home).sort()).toEqual(['latin', 'link', 'linked', 'secret']);
  expect([files.readBoundedText(secret, 6), files.readOptionalBoundedText(join(home, 'none'), 1)]).toEqual([
    'secret',
    null,
  ]);

  const marked = join(home, 'marked');
  // Dropping the byte order mark while reading would lose it in the file when the text is written
  // back.
  writeFileSync(marked, '\ufeffhello');
  files.writeIntegrationFileAtomic(marked, files.readBoundedText(marked, 100));
  expect(readFileSync(marked, 'utf8')).toBe('\ufeffhello');
});

test('what fails half way leaves every file with its old content and mode, or none', async () => {
  const [profile, script] = [join(home, '.profile'), join(own, 'script')];
  // 0640 differs from the default 0600 that the change writes with, so the last check can tell
  // whether the old mode returned.
  writeFileSync(profile, 'mine', { mode: 0o640 });
  const change = async () => {
    files.writeIntegrationFileAtomic(profile, 'changed');
    files.writeIntegrationFileAtomic(script, 'new');
    throw new Error('Disk full');
  };
  await expect(files.changeTogether([profile, script], change)).rejects.toThrow('Disk full');
  // `script` did not exist before the change, so restoring it means removing it.
  expect([readFileSync(profile, 'utf8'), modeOf(profile), existsSync(script)]).toEqual(['mine', 0o640, false]);
});
