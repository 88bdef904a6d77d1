/*
 * Drives `PluginInstaller` against real temporary folders, with packages signed by a key that is
 * generated for the run. Most calls go through a fresh installer from `open`, so what they see
 * comes from the disk and not from an earlier installer's memory. Failures come from the disk that
 * is passed in: `MortalDisk` lists its steps and can die at one of them, and small overrides of
 * `hastyDisk` make single calls fail. `root` and `logged` are replaced before each test, while the
 * packed archives are shared by all tests.
 */
import { generateKeyPairSync } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { PatientDisk } from '../../../base/disk.ts';
import { hastyDisk, MortalDisk } from '../../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../../base/temporaryFolder.fixture.ts';
import { requireDistributionEntry } from '../../base/distribution.ts';
import { archivePackage, signPackage } from '../packing.ts';
import { PluginInstaller, type PluginInstallerGiven } from './installer.ts';

const codex = 'agent.codex';
const dsh = 'agent.dsh';
const maker = { keyId: 'maker', ...generateKeyPairSync('ed25519') };
const trustedKeys = new Map([
  ['maker', { publicKey: maker.publicKey, publicKeySha256: '', allowedPluginIds: [codex, dsh] }],
]);

const archives = temporaryFolder({ until: afterAll });

/**
 * `text` fills both payload files and names the archive. With another text the same version gets
 * different content, as in `pack(codex, '1.2.0', 'other')`, without overwriting the first archive.
 */
async function pack(pluginId: string, version: string, text = version): Promise<string> {
  const manifest = { ...requireDistributionEntry(pluginId).targetManifest, version };
  const payload = ['payload/main.mjs', 'payload/a/b.txt'].map((path) => ({ path, bytes: Buffer.from(text) }));
  const archive = join(archives, `${pluginId}-${text}.vantrel-plugin`);
  writeFileSync(archive, await archivePackage(signPackage(manifest, payload, maker)));
  return archive;
}
/**
 * The results keep the order of the versions, so `one`, `two` and `three` are rising versions of
 * one plugin.
 */
const [one, two, three] = await Promise.all(['1.0.0', '1.1.0', '1.2.0'].map((version) => pack(codex, version)));
const neighbour = await pack(dsh, '1.0.0');

let root: string;
let logged: string[];
beforeEach(() => {
  root = temporaryFolder();
  logged = [];
});

/**
 * Each call makes an installer with its own queue and nothing remembered, as after a restart. It
 * reads `root` when called, so it has to be called within a test. Log entries shrink to the event
 * and the path, which makes them comparable as text.
 */
const open = (disk: PatientDisk = hastyDisk, options: Partial<PluginInstallerGiven> = {}) =>
  new PluginInstaller({
    rootDirectory: root,
    appVersion: '0.5.0',
    platform: 'linux',
    trustedKeys,
    log: { logError: (event, _, details) => logged.push(`${event} ${details?.path}`) },
    disk,
    ...options,
  });

/**
 * Null without a plugin, otherwise current before previous: `['1.2.0', '1.1.0']`, or `['1.0.0',
 * undefined]` after a first install.
 */
const versionsOf = async (id = codex) => {
  const snapshot = await open().readInstalledPlugin(id);
  return snapshot && [snapshot.current.version, snapshot.previous?.version];
};
const currentId = async () => (await open().readInstalledPlugin(codex))!.current.installId;
/**
 * Lists folders too, so `['plugins']` means that nothing but the empty plugins folder is there.
 */
const files = () => readdirSync(root, { recursive: true }).map(String).sort();

test('a plugin comes, is updated, goes back and goes', async () => {
  const installer = open();
  expect(await installer.readInstalledPlugin(codex)).toBeNull();
  const first = await installer.installArchive(one!);
  expect(first).toMatchObject({ status: 'installed', version: '1.0.0', previousVersion: null, recovered: false });
  const { current } = first.snapshot;
  expect(readFileSync(join(current.packageDirectory, 'payload/a/b.txt'), 'utf8')).toBe('1.0.0');
  // The same package again writes no new state: the snapshot equals the first one, its generation
  // included.
  expect(await installer.installArchive(one!)).toMatchObject({ status: 'unchanged', snapshot: first.snapshot });
  await installer.installArchiveForPlugin(two!, codex);
  const third = await installer.installArchiveForPlugin(three!, codex);
  // Three installs changed the state and the repeated one did not, so the generation is 3.
  expect(third).toMatchObject({ version: '1.2.0', previousVersion: '1.1.0', snapshot: { generation: 3 } });
  // Only the current version and the one before it keep their folders; 1.0.0 has lost its own.
  expect(readdirSync(join(root, 'plugins', codex, 'versions'))).toHaveLength(2);

  await expect(installer.installArchive(one!)).rejects.toThrow('禁止将插件agent.codex从1.2.0降级到1.0.0');
  await expect(installer.installArchive(await pack(codex, '1.2.0', 'other'))).rejects.toThrow('同一版本对应不同签名');
  // `current` is still the install of 1.0.0, while 1.2.0 is the current one by now.
  await expect(installer.rollbackToPrevious(codex, current.installId)).rejects.toThrow('插件当前版本已变化，拒绝回滚');

  const back = await installer.rollbackToPrevious(codex, third.snapshot.current.installId);
  expect(back).toMatchObject({ fromVersion: '1.2.0', version: '1.1.0', snapshot: { generation: 4 } });
  // After the rollback 1.1.0 is current, so 1.2.0 counts as an update once more and gets a new
  // install ID, although the archive is the same.
  const again = await installer.installArchive(three!);
  expect(again).toMatchObject({ previousVersion: '1.1.0' });
  expect(again.snapshot.current.installId).not.toBe(third.snapshot.current.installId);
  const gone = await installer.uninstallPlugin(codex, again.snapshot.current.installId);
  expect(gone).toMatchObject({ version: '1.2.0' });
  expect(await installer.uninstallPlugin(codex, again.snapshot.current.installId)).toBeNull();
  expect(files()).toEqual(['plugins']);
});

test('those who read within one operation share a look at the disk, until something is changed', async () => {
  const installer = open();
  const read = async () => (await installer.readInstalledPlugin(codex))?.current.version;
  await installer.installArchive(one!);
  await installer.lookOnce(async () => {
    expect(await read()).toBe('1.0.0');
    // A change by another installer stays unseen, since an installer forgets its reads only on its
    // own changes. The nested `lookOnce` joins the outer one and shares its view.
    await open().installArchive(two!);
    expect(await installer.lookOnce(read)).toBe('1.0.0');
    // This installer's own change clears the shared reads, so the next one goes to the disk.
    await installer.installArchive(three!);
    expect(await read()).toBe('1.2.0');
    await open().uninstallPlugin(codex, await currentId());
  });
  // The shared reads ended with the outer `lookOnce`, so the uninstall by the other installer
  // shows now.
  expect(await read()).toBeUndefined();
});

/** A correctly signed package with a file whose path leads out of its folder. */
async function packEscape(): Promise<string> {
  // Both paths are 27 characters long, so one can replace the other in the finished ZIP without
  // shifting any offset.
  const [outside, harmless] = ['payload/../../../../escaped', 'payload/aa/aa/aa/aa/escaped'];
  const { targetManifest } = requireDistributionEntry(codex);
  const signed = signPackage(targetManifest, [{ path: outside, bytes: Buffer.from('') }], maker);
  // The signature is made for the path that leads outside, and only the packing uses the harmless
  // one. The refusal can thus not come from a signature that does not fit the path.
  const bytes = await archivePackage(
    signed.map((file) => (file.path === outside ? { ...file, path: harmless } : file)),
  );
  const archive = join(archives, 'escape.vantrel-plugin');
  // In latin1 each byte is one character and back again, so the binary data survives the
  // replacement.
  writeFileSync(archive, bytes.toString('latin1').replaceAll(harmless, outside), 'latin1');
  return archive;
}

test('what is refused leaves no trace', async () => {
  const installer = open();
  const refuse = () => {
    throw new Error('Not this one');
  };
  // The cases fail at different stages: at the ID checks, while reading the archive, at the
  // verification, and in the caller's `onVerified`.
  const refusals: [string, () => Promise<unknown>][] = [
    ['本地插件包身份不匹配：期望agent.dsh', () => installer.installArchiveForPlugin(one!, dsh)],
    ['插件包未通过真实性或兼容校验', () => open(undefined, { trustedKeys: new Map() }).installArchive(one!)],
    ['插件包文件不存在或不可读', () => installer.installArchive(`${one}.vantrel-plugin`)],
    ['插件包ZIP读取失败', async () => installer.installArchive(await packEscape())],
    ['Not this one', () => installer.installArchiveForPlugin(one!, codex, refuse)],
    ['插件ID无效', () => installer.installArchiveForPlugin(one!, '../agent.codex')],
    ['回滚目标的当前安装ID无效', () => installer.rollbackToPrevious(codex, 'latest')],
  ];
  for (const [message, refusal] of refusals) await expect(refusal()).rejects.toThrow(message);
  // Not even `plugins` is there: each refusal comes before `whileChanging` creates the folders.
  expect(files()).toEqual([]);
});

type Change = (installer: PluginInstaller, id: string) => Promise<unknown>;
/**
 * Each entry has a name, the archives installed beforehand, the change, and the versions expected
 * after it. Null stands for no plugin. A rollback swaps the two versions, so 1.0.0 comes first
 * there.
 */
const changes: [string, string[], Change, (string | undefined)[] | null][] = [
  ['an install', [], (installer) => installer.installArchive(one!), ['1.0.0', undefined]],
  ['an update', [one!, two!], (installer) => installer.installArchive(three!), ['1.2.0', '1.1.0']],
  ['a rollback', [one!, two!], (installer, id) => installer.rollbackToPrevious(codex, id), ['1.0.0', '1.1.0']],
  ['an uninstall', [one!, two!], (installer, id) => installer.uninstallPlugin(codex, id), null],
];

test.each(changes)(
  'killed at any step of %s, a plugin is there as before or as after, and nothing is left over',
  async (_, installed, change, after) => {
    // A second plugin, to see that no operation on the first one harms it.
    for (const archive of [neighbour, ...installed]) await open().installArchive(archive);
    const before = await versionsOf();
    const id = before ? await currentId() : '';
    const template = join(archives, 'before');
    cpSync(root, template, { recursive: true });
    let kills = 0;
    // `kills` rises by one with each run, and the loop ends with the first run whose disk stays
    // alive. The number of steps in a change need not be known here.
    for (let isKilled = true; isKilled; kills++) {
      // Each run starts from the same copy, so nothing that an earlier kill left behind can
      // influence it.
      rmSync(root, { recursive: true });
      cpSync(template, root, { recursive: true });
      const disk = new MortalDisk(kills);
      // The error is of no interest: a killed change is expected to fail, and only what a new
      // installer finds counts.
      await change(open(disk), id).catch(() => {});
      isKilled = disk.isDead;
      // This read also finishes or undoes what was interrupted, so the folders have to be checked
      // after it, not before.
      const found = await versionsOf();
      // A killed run may show the old or the new versions, but the run that was not killed has to
      // show the new ones.
      expect(isKilled ? [before, after] : [after], `killed at ${kills}: ${disk.steps.at(-1)}`).toContainEqual(found);
      // A lock may stay: the next operation takes it over.
      expect(readdirSync(root).filter((name) => name !== '.install-lock')).toEqual(['plugins']);
      expect(readdirSync(join(root, 'plugins'))).toEqual(found ? [codex, dsh] : [dsh]);
      if (!found) continue;
      expect(readdirSync(join(root, 'plugins', codex)).sort()).toEqual(['state.json', 'versions']);
      // One folder for each version that the snapshot names: `['1.0.0', undefined]` allows one,
      // `['1.2.0', '1.1.0']` two.
      expect(readdirSync(join(root, 'plugins', codex, 'versions'))).toHaveLength(found.filter(Boolean).length);
    }
    // Guards against a loop that ends after a few runs and would prove little.
    expect(kills).toBeGreaterThan(8);
    // The next case copies to the same path, and `cpSync` would merge its files with those still
    // there.
    rmSync(template, { recursive: true });
  },
);

test('nothing is named before it is on the disk, and nothing goes before its successor is', async () => {
  for (const archive of [one!, two!]) await open().installArchive(archive);
  const disk = new MortalDisk();
  const { snapshot } = await open(disk).installArchive(three!);
  const names = { [snapshot.current.installId]: 'NEW', [snapshot.previous!.installId]: 'OLD' };
  // Install IDs are random, so they are replaced by fixed names. Whatever is neither the new nor
  // the previous ID becomes `OLDEST`, which in the list below is the folder of 1.0.0.
  const steps = disk.steps.map((step) =>
    step.replaceAll(/[\da-f]{8}(-[\da-f]{4,12}){4}/g, (id) => names[id] ?? 'OLDEST'),
  );
  const journal = steps.indexOf('write .transaction-NEW.tmp');
  // Everything between claiming the staging folder and the first write of the journal, which is
  // what has to be on the disk before the journal may name it.
  const staged = steps.slice(steps.indexOf('claimFolder .staging-NEW'), journal);
  const made = staged
    .filter((step) => /^(write|createFolder|claimFolder) /.test(step))
    .map((step) => step.split(' ')[1]);
  const flushed = staged.filter((step) => step.startsWith('flush')).map((step) => step.split(' ')[1]);
  expect(made).toHaveLength(9);
  // Each file and folder that was made is also flushed. `payload` is flushed as well, though no
  // step in `made` carries that name. The set drops repeated flushes.
  expect([...new Set(flushed)].sort()).toEqual([...made, 'payload'].sort());
  // The order is what makes a kill harmless. The journal is in place and flushed before the staged
  // folder gets its final name, and that renaming is flushed before `state.json` points to it.
  // Only after the new state is flushed does the oldest version go, and the journal goes after it.
  // The last two steps of the run are not compared.
  expect(steps.slice(journal, -2)).toEqual([
    'write .transaction-NEW.tmp',
    'flush .transaction-NEW.tmp',
    'rename .transaction-NEW.tmp transaction.json',
    'flushFolder agent.codex',
    'rename .staging-NEW NEW',
    'flushFolder versions',
    'write .state-NEW.tmp',
    'flush .state-NEW.tmp',
    'rename .state-NEW.tmp state.json',
    'flushFolder agent.codex',
    'flushFolder agent.codex',
    'removeFolder OLDEST',
    'removeFolder transaction.json',
    'flushFolder versions',
    'flushFolder agent.codex',
  ]);
});

test('a step that fails leaves the old version, or counts as done when the new one is there', async () => {
  // Fails the renaming to one name and carries out the others, so the failure falls just before
  // that file would take effect.
  const failingAt = (name: string) => {
    const disk = new MortalDisk();
    return Object.assign(disk, {
      rename(from: string, to: string) {
        if (to.endsWith(name)) throw new Error('No space left');
        hastyDisk.rename(from, to);
      },
    });
  };
  // Here the new version already has its folder and only the state cannot be replaced, so the
  // install has to be undone completely.
  await expect(open(failingAt('state.json')).installArchive(one!)).rejects.toThrow('插件agent.codex安装失败并已回滚');
  expect(files()).toEqual(['plugins']);
  const { snapshot } = await open().installArchive(one!);
  // Here the journal itself cannot be put in place, and the installed version stays as it was,
  // down to the same snapshot.
  await expect(open(failingAt('transaction.json')).installArchive(two!)).rejects.toThrow('安装失败并已回滚');
  expect(await open().readInstalledPlugin(codex)).toEqual(snapshot);

  let isJournalGone = false;
  // Lets one flush fail, right after the journal was removed. The flag is reset before the throw,
  // so the flushes of the recovery that follows succeed.
  const lastFlushFails: PatientDisk = {
    ...hastyDisk,
    removeFolder(path) {
      hastyDisk.removeFolder(path);
      isJournalGone = path.endsWith('transaction.json');
    },
    flushFolder() {
      if (!isJournalGone) return;
      isJournalGone = false;
      throw new Error('The disk is gone for a moment');
    },
  };
  const second = await open(lastFlushFails).installArchive(two!);
  // The new version was complete when the error came, so the install counts as done and
  // `recovered` tells of the detour.
  expect(second).toMatchObject({ status: 'installed', version: '1.1.0', recovered: true });
  const stuck: PatientDisk = {
    ...hastyDisk,
    removeFolder(path) {
      if (path.includes('.uninstall-')) throw new Error('Somebody looks at a file');
      hastyDisk.removeFolder(path);
    },
  };
  // The plugin is gone as soon as its folder is renamed, so an uninstall succeeds even when the
  // deletion has to wait.
  expect(await open(stuck).uninstallPlugin(codex, second.snapshot.current.installId)).toMatchObject({
    version: '1.1.0',
  });
  // The elements are evaluated in order: the first sees the folder that stayed, reading the
  // versions then removes it, and the last sees the result.
  expect([files().some((path) => path.startsWith('.uninstall-')), await versionsOf(), files()]).toEqual([
    true,
    null,
    ['plugins'],
  ]);
});

test('what is damaged costs its own plugin, and what is strange nobody; both are named in the log', async () => {
  await open().installArchive(one!);
  const { snapshot } = await open().installArchive(two!);
  await open().installArchive(neighbour);
  const { packageDirectory, installId } = snapshot.current;
  const plugin = join(root, 'plugins', codex);
  const strangers = [join(root, 'plugins/.DS_Store'), join(plugin, 'notes.txt'), join(plugin, 'versions/.DS_Store')];
  for (const path of strangers) writeFileSync(path, '');
  const installer = open();
  expect([await installer.readInstalledPlugin(codex), await versionsOf(codex)]).toEqual([snapshot, ['1.1.0', '1.0.0']]);
  // An installer logs each problem once, so the first three entries belong to the first read; the
  // second installer adds its own after them. Sorting makes the order of discovery irrelevant.
  expect(logged.slice(0, 3).sort()).toEqual(strangers.map((path) => `plugins.installFolderDamaged ${path}`).sort());
  expect(strangers.every(existsSync)).toBe(true);

  // A file that the signed package does not contain is enough to make the plugin unreadable.
  const extra = join(packageDirectory, 'payload/extra.mjs');
  writeFileSync(extra, '');
  await expect(installer.readInstalledPlugin(codex)).rejects.toThrow('重新验签');
  rmSync(extra);
  const state = join(plugin, 'state.json');
  for (const path of [join(packageDirectory, 'payload/main.mjs'), state, join(packageDirectory, '../install.json')]) {
    const whole = readFileSync(path);
    // One space more keeps the two JSON files parseable, but they are no longer in canonical form,
    // and the payload no longer fits its signature.
    writeFileSync(path, `${whole} `);
    const damaged = expect.objectContaining({ code: 'INSTALLED_STATE_INVALID' });
    await expect(open().readInstalledPlugin(codex)).rejects.toThrow(damaged);
    await expect(open().uninstallPlugin(codex, installId)).rejects.toThrow(damaged);
    // The log may name a folder above the damaged file, so its path only has to be a part of the
    // whole one.
    expect(path).toContain(logged.at(-1)!.split(' ')[1]);
    expect(await versionsOf(dsh)).toEqual(['1.0.0', undefined]);
    writeFileSync(path, whole);
  }
  await expect(open(undefined, { trustedKeys: new Map() }).readInstalledPlugin(codex)).rejects.toThrow('重新验签');
  // A newer app still reads the plugin, because the verification uses the app version from the
  // time of the install.
  expect(await open(undefined, { appVersion: '9.0.0' }).readInstalledPlugin(codex)).toEqual(snapshot);

  // A damaged previous version only makes the way back to it impossible.
  rmSync(join(snapshot.previous!.packageDirectory, 'payload/main.mjs'));
  expect(await versionsOf(codex)).toEqual(['1.1.0', undefined]);
  expect(await open().rollbackToPrevious(codex, installId)).toBeNull();
  expect(await open().installArchive(three!)).toMatchObject({ version: '1.2.0', previousVersion: '1.1.0' });
});

test('a damaged plugin can be installed anew and removed', async () => {
  const damage = () => writeFileSync(join(root, 'plugins', codex, 'state.json'), '');
  await open().installArchive(two!);
  // A plugin that is whole is left alone.
  await open().discardDamaged(codex);
  expect(await versionsOf()).toEqual(['1.1.0', undefined]);
  damage();
  // 1.0.0 may follow 1.1.0 here: a damaged plugin counts as nothing found, so there is no version
  // to compare with.
  expect(await open().installArchive(one!)).toMatchObject({ status: 'installed', version: '1.0.0' });
  damage();
  await open().discardDamaged(codex);
  expect([await versionsOf(), files()]).toEqual([null, ['plugins']]);
});

test('what is whole can be read from a full disk, and while somebody else is at work', async () => {
  const { snapshot } = await open().installArchive(one!);
  // The remains of an interrupted write make the read try to tidy up, which needs the lock. The
  // read has to succeed although that attempt fails.
  writeFileSync(join(root, 'plugins', codex, `.state-${snapshot.current.installId}.tmp`), 'cut short');
  const refuse = () => {
    throw new Error('No space left');
  };
  const full: PatientDisk = { ...hastyDisk, createFolder: refuse, claimFolder: refuse, write: refuse };
  expect(await open(full).readInstalledPlugin(codex)).toEqual(snapshot);
  // The parent process is alive, so its lock counts as held.
  lockAs(process.ppid, new Date());
  expect(await open().readInstalledPlugin(codex)).toEqual(snapshot);
});

const lock = () => join(root, '.install-lock');

/**
 * Builds a lock by hand, as another process would hold it. With another `name` the folder has no
 * `owner.json`.
 */
function lockAs(pid: number, startedAt: Date, name = 'owner.json'): void {
  mkdirSync(lock());
  writeFileSync(join(lock(), name), JSON.stringify({ pid, schemaVersion: 1, startedAt }));
}

test('a lock keeps others out for as long as whoever holds it may live', async () => {
  const installer = open();
  // One installer queues its own operations, so all three succeed although they start together.
  const inTurn = [installer.installArchive(one!), installer.installArchive(neighbour), installer.discardDamaged(dsh)];
  expect(await Promise.all(inTurn)).toHaveLength(3);
  // Two installers have separate queues and meet at the lock, where one of them is refused.
  const both = await Promise.allSettled([open(), open()].map((installer) => installer.discardDamaged(dsh)));
  const busy = { status: 'rejected', reason: expect.objectContaining({ code: 'INSTALL_BUSY' }) };
  expect(both).toEqual(expect.arrayContaining([expect.objectContaining({ status: 'fulfilled' }), busy]));
  const now = new Date();
  // Only a recent lock of another living process holds. An ancient date, a process number too high
  // to be in use, our own number and a folder without an owner file all count as stale.
  const locks: [isStale: boolean, () => void][] = [
    [false, () => lockAs(process.ppid, now)],
    [true, () => lockAs(process.ppid, new Date(0))],
    [true, () => lockAs(2 ** 30, now)],
    [true, () => lockAs(process.pid, now)],
    [true, () => mkdirSync(lock())],
  ];
  for (const [index, [isStale, make]] of locks.entries()) {
    make();
    const answer = await open()
      .discardDamaged(dsh)
      .then(
        () => true,
        ({ code }) => code,
      );
    // The index shows which case failed. A stale lock gives `true` and is gone afterwards; a held
    // one gives the code and is still there.
    expect([index, answer, existsSync(lock())]).toEqual([index, isStale || 'INSTALL_BUSY', !isStale]);
    rmSync(lock(), { recursive: true, force: true });
  }
});

test('nobody removes a lock that he has not seen', async () => {
  lockAs(2 ** 30, new Date());
  // Both find the old lock stale, and the other process is quicker.
  const slow: PatientDisk = {
    ...hastyDisk,
    // Runs at the moment when the stale lock is about to be taken over: the other process has just
    // replaced it by its own, and only then does our removal go on.
    remove(path) {
      rmSync(lock(), { recursive: true });
      lockAs(process.ppid, new Date(), 'other.json');
      hastyDisk.remove(path);
    },
  };
  await expect(open(slow).installArchive(one!)).rejects.toThrow(expect.objectContaining({ code: 'INSTALL_BUSY' }));
  expect(readdirSync(lock())).toEqual(['other.json']);
});
