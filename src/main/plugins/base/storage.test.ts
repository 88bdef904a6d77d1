/*
 * Runs plugin storage against a temporary folder and compares the files it leaves there. `open`
 * and `manage` make a new manager on each call, which knows only what is on the disk, as after a
 * restart. `envelope` builds the exact text of a file, so that a test can plant a document of a
 * chosen version or revision and compare it later. Writes that die halfway come from `MortalDisk`,
 * and the clock stands still to keep `updatedAt` predictable.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import type { Disk } from '../../base/disk.ts';
import { MortalDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { PluginStorageManager, type PluginStorageMigration } from './storage.ts';

let rootDirectory: string;
beforeEach(() => {
  rootDirectory = temporaryFolder();
});

const id = 'agent.codex';
const clock = new ManualClock(Date.UTC(2027, 0, 1));
const log = { logError() {} };
const manage = (disk?: Disk) => new PluginStorageManager({ rootDirectory, clock, log, disk });
const open = (version = 1, migrations?: PluginStorageMigration[]) => manage().scope(id, version, migrations);
const pathOf = (name = 'state.json') => join(rootDirectory, id, name);
const stored = (name?: string) => readFileSync(pathOf(name), 'utf8');
/**
 * The fields stand in the order in which the scope saves them, since the tests compare whole
 * texts. A change replaces a known field in its place and appends an unknown one.
 */
const envelope = (change: object) =>
  `${JSON.stringify({ schemaVersion: 1, revision: 7, updatedAt: '2026-12-31T00:00:00.000Z', data: 'old', ...change })}\n`;
const step = (fromVersion: number, migrate: (data: unknown) => unknown, toVersion = fromVersion + 1) => ({
  fromVersion,
  toVersion,
  migrate,
});

test('a document is private, counts its changes, and keeps the version before', async () => {
  const storage = open();
  expect(await storage.read({ eggs: 0 })).toEqual({
    schemaVersion: 1,
    revision: 0,
    data: { eggs: 0 },
    recoveredFromBackup: false,
  });
  // Reading the default must not even create the plugin's folder.
  expect(readdirSync(rootDirectory)).toEqual([]);

  await storage.write({ eggs: 1 });
  const first = stored();
  const addOne = async (data: unknown) => ({ eggs: (data as { eggs: number }).eggs + 1 });
  // Both start at once. Without the queue each could see 1 and store 2, and one change would be
  // lost.
  const changes = await Promise.all([storage.update(null, addOne), storage.update(null, addOne)]);
  expect(changes).toMatchObject([
    { revision: 2, data: { eggs: 2 } },
    { revision: 3, data: { eggs: 3 } },
  ]);
  expect([first, stored()]).toEqual(
    [1, 3].map((revision) => envelope({ revision, updatedAt: '2027-01-01T00:00:00.000Z', data: { eggs: revision } })),
  );
  expect([stored('state.json.bak'), readdirSync(join(rootDirectory, id))]).toEqual([
    expect.stringContaining('"revision":2'),
    ['state.json', 'state.json.bak'],
  ]);
  // The mask drops the bits for the file type; '.' is the plugin's folder.
  const modes = ['.', 'state.json', 'state.json.bak'].map((name) => (statSync(pathOf(name)).mode & 0o777).toString(8));
  expect(modes).toEqual(['700', '600', '600']);

  // The backup stays, yet the document counts as absent, because loading looks for `state.json`
  // first.
  rmSync(pathOf());
  expect(await storage.read('new')).toMatchObject({ revision: 0, data: 'new' });
});

test('a damaged document is recovered from its backup; without one nothing takes its place unasked', async () => {
  const storage = open();
  await storage.write('a');
  // In turn: an unknown field, a revision that is no integer, a date that does not parse, and
  // broken JSON.
  const damages = [envelope({ extra: 1 }), envelope({ revision: 1.5 }), envelope({ updatedAt: 'x' }), '{'];
  for (const damage of damages) {
    writeFileSync(pathOf('state.json.bak'), envelope({}));
    writeFileSync(pathOf(), damage);
    expect(await storage.read(''), damage).toMatchObject({ revision: 7, data: 'old', recoveredFromBackup: true });
    // The read has also repaired the file, and the document keeps its revision 7.
    expect([stored(), stored('state.json.bak')], damage).toEqual([envelope({}), envelope({})]);
  }

  for (const name of ['state.json', 'state.json.bak']) writeFileSync(pathOf(name), '[');
  const tries = [storage.read(''), storage.write('b'), storage.update('', () => 'b')];
  for (const attempt of tries) await expect(attempt).rejects.toMatchObject({ code: 'CORRUPT_STORAGE', pluginId: id });
  expect([stored(), stored('state.json.bak')]).toEqual(['[', '[']);
  await storage.update('b', (data) => data, { replacesDamaged: true });
  expect((await storage.read('')).data).toBe('b');
  const aside = readdirSync(join(rootDirectory, id)).filter((name) => name.includes('corrupt'));
  // Five files were put aside: the four damages and one of the two '['.
  expect(aside.map(stored).sort()).toEqual([...damages, '['].sort());
});

test('killed at any step, the next start reads the old document or the new', async () => {
  let kills = 0;
  // Each round hands the disk a number one higher, until a write survives and ends the loop.
  for (let isKilled = true; isKilled; kills++) {
    rmSync(rootDirectory, { recursive: true, force: true });
    // Two writes, so that a backup exists as well before the write that is killed.
    await open().write('older');
    await open().write('old');
    const disk = new MortalDisk(kills);
    await manage(disk)
      .scope(id, 1)
      .write('new')
      .catch(() => {});
    isKilled = disk.isDead;
    const { data } = await open().read('lost');
    expect(isKilled ? ['old', 'new'] : ['new'], `killed at ${disk.steps.at(-1)}`).toContain(data);
  }
  // At least nine rounds, of which only the last survived, so the disk did die at several
  // different steps.
  expect(kills).toBeGreaterThan(8);
});

test('data of an earlier version is brought up to date step by step, and that of a later one is left alone', async () => {
  // Out of order, and one of them asynchronous: a scope looks its steps up by version and awaits
  // them.
  const steps = [step(1, async (data) => `${data}, two`), step(0, (data) => `${data}, one`)];
  await open().write('');
  writeFileSync(pathOf(), envelope({ schemaVersion: 0 }));
  // The steps 0 -> 1 and 1 -> 2 run before the gap is met, but their result is not saved.
  await expect(open(3, steps).read('')).rejects.toMatchObject({
    code: 'MIGRATION_MISSING',
    message: expect.stringContaining('2 -> 3'),
  });
  await expect(open(1, [step(0, () => expect.fail('Broken'))]).read('')).rejects.toMatchObject({
    code: 'MIGRATION_FAILED',
  });
  expect(stored()).toBe(envelope({ schemaVersion: 0 }));
  expect(await open(2, steps).read('')).toMatchObject({ schemaVersion: 2, revision: 8, data: 'old, one, two' });

  const [current, backup] = [stored(), stored('state.json.bak')];
  expect([current, backup]).toEqual([expect.stringContaining('old, one, two'), envelope({ schemaVersion: 0 })]);
  const earlier = open(1);
  // `replacesDamaged` does not help here: the document is whole, only newer than the scope.
  const tries = [earlier.read(''), earlier.write('x'), earlier.update('', () => 'x', { replacesDamaged: true })];
  for (const attempt of tries) await expect(attempt).rejects.toMatchObject({ code: 'FUTURE_SCHEMA' });
  expect(stored()).toBe(current);
});

test('what cannot be stored changes nothing', async () => {
  const storage = open();
  // The two quotes of the JSON text bring it to exactly 1,048,576 bytes, so one more letter is too
  // much.
  const largest = 'x'.repeat(1024 * 1024 - 2);
  await storage.write(largest);
  const failures: [string, () => Promise<unknown>, string?][] = [
    ['DATA_TOO_LARGE', () => storage.write(`${largest}x`)],
    ['INVALID_DATA', () => storage.write({ at: undefined })],
    [
      'INVALID_DATA',
      () => storage.update(0, () => Promise.reject(new Error('boom'))),
      '插件 storage updater 失败：boom',
    ],
    ['INVALID_DATA', () => storage.update(0, () => Number.NaN)],
    ['IO_FAILED', () => manage(new MortalDisk(3)).scope(id, 1).write('x')],
  ];
  for (const [code, attempt, message = expect.any(String)] of failures) {
    await expect(attempt(), code).rejects.toMatchObject({ name: 'PluginStorageError', code, message });
  }
  expect(await storage.read('')).toMatchObject({ revision: 1, data: largest });
});

test('everybody who opens a document gets the same one, or hears why not', () => {
  const storages = manage();
  const migrate = () => 0;
  const storage = storages.scope(id, 1, [step(0, migrate)]);
  // Another function for the same step is accepted, as only the version numbers are compared.
  expect(storages.scope(id, 1, [step(0, () => 1)])).toBe(storage);
  // The first two clash with the scope opened above. The others are refused before a scope is
  // kept, so 'agent.other' is still unopened in the next row.
  const refusals: [string, string, number, PluginStorageMigration[]?][] = [
    ['INVALID_SCHEMA_VERSION', id, 2, [step(0, migrate)]],
    ['INVALID_MIGRATION', id, 1],
    ['INVALID_PLUGIN_ID', '../outside', 1],
    ['INVALID_PLUGIN_ID', 'agent', 1],
    ['INVALID_SCHEMA_VERSION', 'agent.other', 1.5],
    ['INVALID_SCHEMA_VERSION', 'agent.other', 10_001],
    ['INVALID_MIGRATION', 'agent.other', 3, [step(1, migrate, 3)]],
    ['INVALID_MIGRATION', 'agent.other', 3, [step(1, migrate), step(1, migrate)]],
  ];
  for (const [code, pluginId, version, migrations] of refusals) {
    const isRefused = expect.objectContaining({ code });
    expect(() => storages.scope(pluginId, version, migrations), `${code} ${pluginId}`).toThrow(isRefused);
  }
});
