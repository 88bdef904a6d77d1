/*
 * Runs the manager against real files in temporary folders, where `newHome` lays out a Codex
 * folder and two small packages. The first test walks through the normal life of a pet. The next
 * three stop or fail the disk at step 0, 1, 2 and so on, a fresh home for each round, until a run
 * gets through untouched. The last two cover links, modes, configurations that cannot be edited
 * and damaged packages. Results are checked through the overview as well as the files on disk.
 */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { parse } from 'smol-toml';
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import { hastyDisk, MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { NativePetManager } from './manager.ts';

const digest = (text: string) => createHash('sha256').update(text).digest('hex');

/**
 * Writes each file below `root`, creating its folders first. With no files it creates nothing, not
 * even `root`.
 */
function lay(root: string, files: Record<string, string>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
}

/**
 * Maps each file's path below `folder` to its text, so one comparison covers names and contents. A
 * folder that does not exist gives an empty object. Empty folders and links do not show up here,
 * so tests that care about those look at the folder itself.
 */
const filesIn = (folder: string): Record<string, string> =>
  Object.fromEntries(
    (existsSync(folder) ? readdirSync(folder, { recursive: true, withFileTypes: true }) : [])
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .sort()
      .map((path) => [path.slice(folder.length + 1), readFileSync(path, 'utf8')]),
  );

/** A user with a Codex folder, and our two packages. */
function newHome(files: Record<string, string> = {}) {
  const root = temporaryFolder();
  const resources = join(root, 'resources');
  for (const id of ['mossbell', 'brindelkit']) {
    const content = { 'pet.json': `{"id":"${id}"}`, 'spritesheet.webp': `sheet of ${id}` };
    // The texts are plain ASCII, so `web.length` below is also the size in bytes: 19 for `picture
    // of mossbell`.
    const [web, fileName] = [`picture of ${id}`, `${id}-web.png`];
    const manifest = {
      schemaVersion: 1,
      id,
      displayName: id,
      version: '1.0.0',
      local: { files: Object.entries(content).map(([name, text]) => ({ name, sha256: digest(text) })) },
      web: { fileName, sha256: digest(web), sizeBytes: web.length },
    };
    lay(join(resources, id), { 'manifest.json': JSON.stringify(manifest), [`web/${fileName}`]: web });
    lay(join(resources, id, 'local'), content);
  }
  // Without files there is no `.codex` folder at all, as for a user who has never started Codex.
  lay(join(root, '.codex'), files);
  const codex = join(root, '.codex');
  const logged: unknown[] = [];
  // Each call makes a new manager over the same folders, which is how the tests play a restart
  // after a crash.
  const managerWith = (disk?: Disk) =>
    new NativePetManager({
      userDataDirectory: join(root, 'data'),
      homeDirectory: root,
      resourceRootDirectory: resources,
      clock: new ManualClock(Date.parse('2027-01-01T08:00:00Z')),
      log: { logInfo() {}, logError: (_, __, details) => logged.push(details) },
      disk,
    });
  const config = () => readFileSync(join(codex, 'config.toml'), 'utf8');
  return { root, resources, codex, logged, managerWith, manager: managerWith(), config };
}

/**
 * The user already has a pet under one of our ids, with a nested file that our package lacks. It
 * shows whether a backup takes in subfolders.
 */
const ownPet = {
  'config.toml': `# mine\n[tui]\npet = 'custom:mossbell'\n`,
  'pets/mossbell/pet.json': 'my own',
  'pets/mossbell/art/sheet.webp': 'drawn by me',
};

test('a pet moves in, is seen, gives way to the other one, and what was there before comes back', async () => {
  const { manager, codex, config } = newHome(ownPet);
  expect(manager.overview()).toMatchObject({
    selectedPetId: 'mossbell',
    package: { installState: 'update_available' },
  });

  const installed = await manager.installAndActivate('mossbell');
  expect(installed).toMatchObject({
    ok: true,
    overview: {
      package: { installState: 'current', backupAvailable: true },
      surfaces: { codex_cli: { selection: 'selected' } },
    },
  });
  // The folder is replaced as a whole, not merged: `art/sheet.webp` is gone until the restore.
  expect(filesIn(join(codex, 'pets'))).toEqual({
    'mossbell/pet.json': '{"id":"mossbell"}',
    'mossbell/spritesheet.webp': 'sheet of mossbell',
  });
  expect(manager.confirm('mossbell', 'codex_cli').overview.surfaces.codex_cli.verifiedAt).toBe(
    '2027-01-01T08:00:00.000Z',
  );
  // The other pet is not installed, so it cannot have been seen in the CLI. The web surface only
  // needs the picture in the package.
  expect(manager.confirm('brindelkit', 'codex_cli')).toMatchObject({ ok: false, errorCode: 'NOT_READY' });
  expect(manager.confirm('brindelkit', 'chatgpt_web').ok).toBe(true);

  // A second installation of a pet that is current and selected must keep the first backup.
  // Otherwise the restore below would bring back our files instead of `my own`.
  expect((await manager.installAndActivate('mossbell')).ok).toBe(true);
  expect(await manager.restore('mossbell')).toMatchObject({
    ok: true,
    overview: { package: { backupAvailable: false } },
  });
  expect(filesIn(join(codex, 'pets'))).toEqual({
    'mossbell/art/sheet.webp': 'drawn by me',
    'mossbell/pet.json': 'my own',
  });
  // The selections are back in meaning, not byte for byte: the quotes have changed, and the table
  // added for the app stays behind empty.
  expect(config()).toBe('# mine\n[tui]\npet = "custom:mossbell"\n\n[desktop]\n');

  await manager.installAndActivate('mossbell');
  // An old id, which stands for `brindelkit`. This installation takes over the only restore point,
  // so `mossbell` can no longer be restored below.
  await manager.installAndActivate('brindel-expressive');
  expect(manager.overview().selectedPetId).toBe('brindelkit');
  expect(await manager.restore('mossbell')).toMatchObject({ ok: false, errorCode: 'RESTORE_UNAVAILABLE' });
  expect(await manager.restore('brindelkit')).toMatchObject({
    ok: true,
    overview: { package: { installState: 'not_installed' } },
  });
  expect(manager.overview().selectedPetId).toBe('mossbell');
});

test('killed at any step, Codex still starts, and the own pet is there or can be brought back', async () => {
  // The first pass kills an installation, the second a restore that follows a complete
  // installation.
  for (const second of [false, true]) {
    let kills = 0;
    for (let isKilled = true; isKilled; kills++) {
      const { managerWith, codex, config } = newHome(ownPet);
      if (second) await managerWith(hastyDisk).installAndActivate('mossbell');
      const disk = new MortalDisk(kills);
      const dying = managerWith(disk);
      // The call may also reject, because even a failure result needs an overview. Only what is
      // left on disk matters here.
      await (second ? dying.restore('mossbell') : dying.installAndActivate('mossbell')).catch(() => {});
      // Once the disk outlives the whole run, every possible step has had its turn and the loop
      // ends.
      isKilled = disk.isDead;

      const reborn = managerWith(hastyDisk);
      expect(() => parse(config())).not.toThrow();
      // Asking for the overview also repairs a half-done swap. Without a backup on record, the own
      // pet must already be in its place.
      if (reborn.overview('mossbell').package.backupAvailable) await reborn.restore('mossbell');
      const { 'pets/mossbell/pet.json': pet, 'pets/mossbell/art/sheet.webp': sheet } = filesIn(codex);
      // `kills` stands on both sides so that a failing comparison shows at which step the disk
      // died.
      expect([kills, pet, sheet]).toEqual([kills, 'my own', 'drawn by me']);
      expect(parse(config())).toMatchObject({ tui: { pet: 'custom:mossbell' } });
      // Looks for leftover hidden swap folders, which the restart must have cleared away.
      expect(readdirSync(join(codex, 'pets'))).toEqual(['mossbell']);
    }
    // Guards the test itself: if the disk never died, the loop would end after one round and prove
    // nothing.
    expect(kills).toBeGreaterThan(20);
  }
});

test('killed while another pet moves in, there is always one whole restore point', async () => {
  for (let kills = 0, isKilled = true; isKilled; kills++) {
    const { managerWith, codex } = newHome(ownPet);
    await managerWith(hastyDisk).installAndActivate('mossbell');
    const disk = new MortalDisk(kills);
    await managerWith(disk)
      .installAndActivate('brindelkit')
      .catch(() => {});
    isKilled = disk.isDead;

    const reborn = managerWith(hastyDisk);
    // Tells whether the kill came before or after the restore point changed hands. Before it,
    // `mossbell` goes back to the user's own pet. After it, undoing `brindelkit` leaves our
    // `mossbell` as it was installed.
    const isNew = reborn.overview('brindelkit').package.backupAvailable;
    expect([kills, await reborn.restore(isNew ? 'brindelkit' : 'mossbell')]).toMatchObject([kills, { ok: true }]);
    expect(filesIn(codex)['pets/mossbell/pet.json']).toBe(isNew ? '{"id":"mossbell"}' : 'my own');
  }
});

/** A disk on which one step fails. */
function diskWithout(failing: number) {
  // An object, so that the caller can read the count after the run.
  const taken = { steps: 0 };
  const steps = Object.entries(systemDisk).map(([name, take]: [string, (...given: never[]) => unknown]) => {
    const step = (...given: never[]) => {
      taken.steps += 1;
      // Steps count from 0, and only this one fails. Later calls work again, so the manager can
      // undo what it did, unlike on a disk that has died.
      if (taken.steps - 1 === failing) throw Object.assign(new Error('No room'), { code: 'ENOSPC' });
      return take(...given);
    };
    // `exists` is passed through: it neither counts as a step nor fails.
    return [name, name === 'exists' ? take : step];
  });
  return { disk: Object.fromEntries(steps) as Disk, taken };
}

test('an installation that fails at any step leaves everything as it was, and says so', async () => {
  let failures = 0;
  for (let step = 0, isOver = false; !isOver; step++) {
    const { managerWith, codex, logged } = newHome(ownPet);
    const { disk, taken } = diskWithout(step);
    const { ok } = await managerWith(disk).installAndActivate('mossbell');
    // With 30 calls in a run, step 29 is the last that can fail. At step 30 the count is 30,
    // nothing has failed, and the loop ends.
    isOver = taken.steps <= step;
    // A failure in a step whose errors are ignored still gives a successful installation, so
    // nothing needs to be as before.
    if (ok) continue;
    failures += 1;
    // Here the configuration must match byte for byte, with its single quotes, and no temporary
    // file may remain.
    expect([step, filesIn(codex)]).toEqual([step, ownPet]);
    expect(logged.at(-1)).toMatchObject({ petId: 'mossbell', errorCode: 'INSTALL_FAILED', systemCode: 'ENOSPC' });
  }
  expect(failures).toBeGreaterThan(15);
});

test('links, private files and files that are not understood stay what they are', async () => {
  const { manager, root, codex, logged } = newHome({ 'notes.txt': 'keep' });
  lay(root, { 'dotfiles/codex.toml': 'model = "m"\n', 'elsewhere/pet.json': 'of the user' });
  chmodSync(join(root, 'dotfiles/codex.toml'), 0o640);
  symlinkSync('../dotfiles/codex.toml', join(codex, 'config.toml'));
  expect((await manager.installAndActivate('mossbell')).ok).toBe(true);
  expect(lstatSync(join(codex, 'config.toml')).isSymbolicLink()).toBe(true);
  expect(statSync(join(root, 'dotfiles/codex.toml')).mode & 0o777).toBe(0o640);
  // The temporary file lies beside the link's target, so this folder is where a leftover would
  // show.
  expect(readdirSync(join(root, 'dotfiles'))).toEqual(['codex.toml']);

  symlinkSync(join(root, 'elsewhere'), join(codex, 'pets/brindelkit'));
  const before = filesIn(root);
  expect(await manager.installAndActivate('brindelkit')).toMatchObject({
    ok: false,
    errorCode: 'UNSAFE_INSTALLATION',
    overview: { package: { installState: 'invalid' } },
  });
  expect(filesIn(root)).toEqual(before);
  // The refusal is our own error and not one of the system, hence no system code.
  expect(logged.at(-1)).toMatchObject({ stage: 'validate-target', systemCode: null });

  // Written through the link. The inline table leaves no place for our line, so the installation
  // is refused before it changes anything.
  writeFileSync(join(codex, 'config.toml'), 'tui = { theme = "dark" }\n');
  expect(await manager.installAndActivate('mossbell')).toMatchObject({ ok: false, errorCode: 'INSTALL_FAILED' });
  // No pet was selected before the first installation, so the restore has nothing to write into
  // that inline table, and the file keeps its text.
  expect(await manager.restore('mossbell')).toMatchObject({ ok: true });
  expect(readFileSync(join(root, 'dotfiles/codex.toml'), 'utf8')).toBe('tui = { theme = "dark" }\n');
});

test('a package with anything else in it than it says is neither installed nor given away', async () => {
  const { manager, resources, root } = newHome();
  const target = join(root, 'new/picture.png');
  expect(manager.exportWebAsset('mossbell', target).ok).toBe(true);
  expect(filesIn(join(root, 'new'))).toEqual({ 'picture.png': 'picture of mossbell' });
  // The picture no longer matches its hash. That blocks the installation too, although the picture
  // is not copied to Codex.
  writeFileSync(join(resources, 'mossbell/web/mossbell-web.png'), 'another');
  expect(await manager.installAndActivate('mossbell')).toMatchObject({ ok: false, errorCode: 'RESOURCE_INVALID' });
  expect(manager.exportWebAsset('mossbell', target)).toMatchObject({ ok: false, errorCode: 'RESOURCE_INVALID' });
  expect(await manager.installAndActivate('../mossbell')).toMatchObject({ ok: false, errorCode: 'RESOURCE_MISSING' });
  // Without packages the overview still answers, with the default pet marked as invalid.
  manager.setResourceRootDirectory(join(root, 'nowhere'));
  expect(manager.overview()).toMatchObject({
    packages: [],
    selectedPetId: 'brindelkit',
    package: { installState: 'invalid' },
  });
});
