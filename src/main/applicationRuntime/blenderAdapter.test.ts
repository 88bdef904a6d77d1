/*
 * Drives the Blender adapter through its actions in a temporary home and judges it by the files,
 * by Blender's list of repositories and by the events told. `beforeEach` fills the variables that
 * the helpers share: `adapter` makes an adapter for this home, `work` runs a script in Blender,
 * and `archive` builds altered packages. What is installed lies on disk, so a second adapter with
 * another package meets what the first one left. The last group needs exact control of steps and
 * versions and is skipped with a real Blender.
 */
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { putBlender, realBlender } from '../../../test/harness/blender.ts';
import { until } from '../../../test/harness/until.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { BlenderAdapter, type BlenderAdapterGiven } from './blenderAdapter.ts';
import { ApplicationRuntimeEventSchema } from './events.ts';

/**
 * Altered archives are built from the loose `sources`; `packed` is the finished archive that
 * adapters install unless a test gives another.
 */
const sources = join(import.meta.dirname, '../../../links/blender');
const packed = join(import.meta.dirname, '../../../resources/blender-extension/vantrel-pal-blender-0.1.0.zip');

let home: string;
let resource: string;
let own: string;
let outbox: string;
let extension: string;
let appPath: string;
let executablePath: string;
let tools: OutsideTools;
beforeEach(() => {
  home = temporaryFolder({ beginning: 'blender home-' });
  // The real Blender runs in a container that sees only the temporary folder of this machine.
  resource = join(home, 'extension.zip');
  cpSync(packed, resource);
  // These paths repeat where the adapter and the extension keep their files, so a change there
  // must be followed here.
  own = join(home, '.vantrel-pal/blender-integration-v1');
  outbox = join(home, '.vantrel-pal/application-runtime-outbox');
  extension = join(own, 'repository/vantrel_pal_linking');
  ({ appPath, executablePath } = putBlender(join(home, 'Applications')));
  // Blender inherits this HOME and so keeps its settings in the temporary home, not in that of
  // whoever runs the tests.
  tools = new OutsideTools({ environment: { ...process.env, HOME: home } });
});
afterEach(() => {
  tools.close();
});

/**
 * `changes` come last, so they replace any default. Even `appPath: undefined` does, which makes
 * the adapter search for Blender itself.
 */
const adapter = (changes: Partial<BlenderAdapterGiven> = {}) =>
  new BlenderAdapter({ platform: 'linux', homeDirectory: home, resource, appPath, tools, ...changes });

const limits = { timeLimitMs: 60_000, outputLimitBytes: 1_048_576 };

/** Runs a Python script in Blender, as if somebody worked in it. */
function work(script: string): Promise<string> {
  const path = join(home, 'work.py');
  writeFileSync(path, `import bpy, os, time\n${script}`);
  // `-b` opens no window, and Blender ends with the script. What the extension tells on leaving is
  // thus in the outbox when this resolves.
  return tools.run(executablePath, ['-b', '--python', path], limits);
}

const told = () => readdirSync(outbox).map((name) => readFileSync(join(outbox, name), 'utf8'));

/**
 * Each match turns into its text, so a repository that was added twice would show as
 * `vantrel_pal,vantrel_pal`.
 */
const repositories = async () =>
  [
    ...(await tools.run(executablePath, ['--command', 'extension', 'repo-list'], limits)).matchAll(/^vantrel\w+/gm),
  ].join();

const idOf = () => readFileSync(join(own, 'installation-id'), 'utf8');

/** An archive with some of the extension's files changed, left out or added. */
async function archive(changes: Record<string, string | null>, name = 'other.zip'): Promise<string> {
  const files: Record<string, string | null> = {};
  for (const file of readdirSync(sources)) files[file] = readFileSync(join(sources, file), 'utf8');
  const zip = new ZipFile();
  // A text replaces or adds a file, and null leaves one out: `{ 'LICENSE.txt': null }` gives an
  // archive without the licence.
  for (const [file, content] of Object.entries({ ...files, ...changes })) {
    if (content !== null) zip.addBuffer(Buffer.from(content), file);
  }
  // Without `end` the output stream would not finish, and `buffer` would wait for ever.
  zip.end();
  // Archives under the default name overwrite each other, so the first must be installed before a
  // second is built.
  writeFileSync(join(home, name), await buffer(zip.outputStream));
  return join(home, name);
}

const manifest = readFileSync(join(sources, 'blender_manifest.toml'), 'utf8');
/** An archive that passes our checks but not Blender's. */
const refused = () => archive({ 'blender_manifest.toml': manifest.replace('schema_version = "1.0.0"', '') });

test('Blender is linked and tells how rendering, saving and loading ended, until it is let go', async () => {
  const link = adapter();
  expect(await link.invoke('probe')).toMatchObject({ detectedBuild: 'Blender 5.2.2', integration: 'not_installed' });
  const installed = { integration: 'installed', installedExtensionVersion: '0.1.0' };
  expect(await link.invoke('install')).toMatchObject(installed);
  const id = idOf();
  expect(await link.invoke('update')).toMatchObject(installed);
  expect(await link.invoke('self-test')).toMatchObject(installed);
  // The id must outlast update and self-test, and the exact list of entries shows that no backup
  // is left over.
  expect([idOf(), readdirSync(own).sort()]).toEqual([id, ['installation-id', 'repository', 'repository.json']]);
  // The outbox exists by now, but the commands run so far must not have told any event.
  expect(readdirSync(outbox)).toEqual([]);

  // "secret" is in each path that the script uses, so a single search below finds any path or
  // project name that slips into an event.
  const project = join(home, 'secret.blend');
  await work(`
bpy.ops.wm.save_as_mainfile(filepath=${JSON.stringify(project)})
bpy.ops.wm.open_mainfile(filepath=${JSON.stringify(project)})
scene = bpy.context.scene
# The usual engine needs a graphics card.
scene.render.engine, scene.render.resolution_x, scene.render.resolution_y, scene.cycles.samples = 'CYCLES', 16, 16, 1
bpy.ops.render.render()
for use in (bpy.ops.wm.open_mainfile, bpy.ops.wm.save_as_mainfile):
    try: use(filepath='/nowhere/secret.blend')
    except RuntimeError: pass
`);
  const texts = told();
  expect(texts.join()).not.toContain('secret');
  const events = texts.map((text) => ApplicationRuntimeEventSchema.parse(JSON.parse(text)));
  // The names of the files need not follow the order of the events, but their sequence numbers do.
  events.sort((one, next) => one.sequence - next.sequence);
  // In the order of the script, whose loop at the end tries loading before saving. Each end is
  // expected right after its start, so `save.succeeded` stands for `save.started` and
  // `save.succeeded`: twelve events with connecting and disconnecting.
  const pairs = ['save.succeeded', 'load.succeeded', 'render.succeeded', 'load.failed', 'save.failed'];
  expect(events.map(({ type }) => type)).toEqual([
    'runtime.connected',
    ...pairs.flatMap((end) => [end.replace(/\..*/, '.started'), end]),
    'runtime.disconnected',
  ]);
  // Six ids: one for each of the five operations, and one that connecting and disconnecting share.
  expect(new Set(events.map(({ session }) => session.sessionId)).size).toBe(pairs.length + 1);
  expect(events[0]?.source).toMatchObject({ installationId: id.trim(), extensionVersion: '0.1.0' });

  expect(await link.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect([readdirSync(own), await repositories()]).toEqual([[], '']);
});

test('a Blender in which much happens gives signs of life all the same', async () => {
  const source = readFileSync(join(sources, '__init__.py'), 'utf8');
  // The twenty pauses of 0.05 s below last a second, twice the shortened interval but far less
  // than the usual 30 s. `replace` changes nothing if the text is not found, so this must follow
  // the constant in the script.
  const resource = await archive({
    '__init__.py': source.replace('HEARTBEAT_SECONDS = 30', 'HEARTBEAT_SECONDS = 0.5'),
  });
  await adapter({ resource }).invoke('install');
  await work(`
for _ in range(20):
    bpy.ops.wm.save_as_mainfile(filepath=${JSON.stringify(join(home, 'busy.blend'))})
    time.sleep(0.05)
`);
  expect(told().filter((text) => text.includes('runtime.heartbeat'))).not.toEqual([]);
});

test('an open Blender forgets the repository when it saves its settings: update and uninstall help all the same', async () => {
  const link = adapter();
  // Two files serve as signals: Blender creates the first when it is open, and waits for the
  // second before it saves.
  const [isOpen, isInstalled] = [join(home, 'open'), join(home, 'installed')];
  const forget = async (install: () => Promise<unknown>) => {
    // Not awaited yet, since Blender must be open during the installation. It has read its
    // settings before the repository is added, so saving them drops the repository.
    const open = work(`
open(${JSON.stringify(isOpen)}, 'w').close()
while not os.path.exists(${JSON.stringify(isInstalled)}): time.sleep(0.05)
bpy.ops.wm.save_userpref()
`);
    await until('Blender to open', () => existsSync(isOpen));
    await install();
    writeFileSync(isInstalled, '');
    await open;
    // A signal left over would let the second round go on before its Blender is open.
    for (const path of [isOpen, isInstalled]) rmSync(path);
    expect(await repositories()).toBe('');
  };
  await forget(() => link.invoke('install'));
  expect(await link.invoke('update')).toMatchObject({ integration: 'installed' });
  expect(await repositories()).toBe('vantrel_pal');
  // Lets the next round begin with a fresh installation, after which it is uninstalling that meets
  // the forgotten repository.
  await link.invoke('uninstall');
  await forget(() => link.invoke('install'));
  expect(await link.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
});

describe('an installation that Blender refuses', () => {
  test('leaves nothing behind', async () => {
    // The archive passes our own check, and Blender's command succeeds even though it installs
    // nothing. The refusal shows only when the installed folder is read and is not there.
    await expect(adapter({ resource: await refused() }).invoke('install')).rejects.toThrow('must be a real directory');
    expect([readdirSync(own), await repositories()]).toEqual([[], '']);
  });

  test.each([
    ['as it was', () => {}],
    ['also when its marker is lost', () => rmSync(join(own, 'repository.json'))],
    [
      'also when marker and repository are lost',
      async () => {
        rmSync(join(own, 'repository.json'));
        await tools.run(executablePath, ['--command', 'extension', 'repo-remove', 'vantrel_pal'], limits);
      },
    ],
  ])('leaves the extension that was there: %s', async (_, lose) => {
    // This script holds the text that our contract check looks for, but its functions do nothing.
    // It also differs from the current script, so it can be recognised below.
    const older = await archive({
      '__init__.py': '# "application": "blender"\ndef register(): pass\ndef unregister(): pass\n',
    });
    await adapter({ resource: older }).invoke('install');
    await lose();
    // Taken after the loss, so a failed update must bring back just what it met: a lost marker or
    // repository stays lost.
    const before = [readdirSync(own), idOf(), await repositories()];
    await expect(adapter({ resource: await refused() }).invoke('update')).rejects.toThrow('must be a real directory');
    expect([readdirSync(own), idOf(), await repositories()]).toEqual(before);
    expect(readFileSync(join(extension, '__init__.py'), 'utf8')).toMatch(/^# "application"/);
    // The failed update must not stand in the way of a later one with a good archive, whatever was
    // lost before.
    expect(await adapter().invoke('update')).toMatchObject({ integration: 'installed' });
  });
});

test('what is damaged can be let go', async () => {
  const link = adapter();
  await link.invoke('install');
  // The folder now holds two of the three files, so its version cannot be read and the probe gives
  // null.
  rmSync(join(extension, 'blender_manifest.toml'));
  expect(await link.invoke('probe')).toMatchObject({ integration: 'broken', installedExtensionVersion: null });
  await expect(link.invoke('install')).rejects.toThrow('Blender extension inventory differs');
  // Without Blender the uninstalling must reject rather than claim success. The next call, with
  // Blender there, then removes the damaged extension.
  await expect(adapter({ appPath: join(home, 'none') }).invoke('uninstall')).rejects.toThrow('was not attempted');
  expect(await link.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect(await repositories()).toBe('');
});

describe.skipIf(realBlender)('without the real one', () => {
  test('killed at any step, an installation or an update can be done again or taken back', async () => {
    // An installation spans both folders, so they are copied and put back together.
    const places = ['.vantrel-pal', '.config'].map(
      (name) => [join(home, name), join(home, 'installed', name)] as const,
    );
    await adapter().invoke('install');
    for (const [place, copy] of places) cpSync(place, copy, { recursive: true });
    // Starts as true so that the loop runs at all. Each round lets the disk die one step later,
    // until an installation ends with the disk still alive.
    let isDead = true;
    for (let step = 0; isDead; step++) {
      const disk = new MortalDisk(step);
      // A harmless step of the disk, so that it can also fail between two commands.
      const run: OutsideTools['run'] = async (...call) => {
        disk.setMode(home, 0o700);
        return tools.run(...call);
      };
      for (const [place, copy] of places) {
        rmSync(place, { recursive: true, force: true });
        // Even steps begin with nothing installed, odd ones with the finished installation, so
        // both a first installation and a repeated one are interrupted.
        if (step % 2) cpSync(copy, place, { recursive: true });
      }
      await adapter({ disk, tools: { run, launch: async () => {} } })
        .invoke('install')
        .catch(() => {});
      isDead = disk.isDead;
      // With the parity of the step this gives four cases in turn: steps 0 and 1 install again, 2
      // and 3 uninstall, each first from nothing and then from an existing installation.
      const [action, integration] =
        step % 4 < 2 ? (['install', 'installed'] as const) : (['uninstall', 'not_installed'] as const);
      // A new adapter with a working disk has only the files to go by, as after a restart of the
      // program.
      expect(await adapter().invoke(action), `killed at step ${step}`).toMatchObject({ integration });
      const hasBackup = existsSync(own) && readdirSync(own).some((name) => name.includes('backup'));
      expect([hasBackup, await repositories()]).toEqual([false, action === 'install' ? 'vantrel_pal' : '']);
    }
  });

  // The long licence is one byte over the limit of 262,144. In the last case the right id still
  // follows, but the first `id` line counts.
  test.each<[string, Record<string, string | null>]>([
    ['entry is invalid', { 'more.py': '' }],
    ['entry is invalid', { 'folder/__init__.py': '' }],
    ['entry is invalid', { 'LICENSE.txt': 'x'.repeat(262_145) }],
    ['inventory differs', { 'LICENSE.txt': null }],
    ['contract is invalid', { '__init__.py': '' }],
    ['contract is invalid', { 'blender_manifest.toml': manifest.replace('4.5.0', '4.2.0') }],
    ['contract is invalid', { 'blender_manifest.toml': `id = "another"\n${manifest}` }],
  ])('an archive is refused before anything changes: %s', async (refusal, changes) => {
    await expect(adapter({ resource: await archive(changes) }).invoke('install')).rejects.toThrow(refusal);
    // Not even the folder of the integration may have been made, so the archive must be read
    // before anything is written.
    expect(existsSync(own)).toBe(false);
  });

  test('what lies in the place of our files is seen, and never followed or changed', async () => {
    const link = adapter();
    await link.invoke('install');
    const cache = join(extension, '__pycache__');
    // Fills the cache up to the limit of eight, which still passes. The file added below has a
    // proper name, so only its being the ninth can make the probe report "broken".
    for (let index = readdirSync(cache).length; index < 8; index++)
      writeFileSync(join(cache, `__init__.c-${index}.pyc`), '');
    expect(await link.invoke('probe')).toMatchObject({ integration: 'installed' });
    // Puts something else in the place of one file, expects both checks to notice, and restores
    // the file so that the next case starts from a whole installation.
    const spoilt = async (path: string, spoil: () => void) => {
      // Stays undefined for a path where nothing lay, such as `notes.txt`; that is then only
      // removed again.
      const before = statSync(path, { throwIfNoEntry: false })?.isFile() ? readFileSync(path) : undefined;
      rmSync(path, { force: true });
      spoil();
      expect(await link.invoke('probe'), path).toMatchObject({ integration: 'broken' });
      await expect(link.invoke('self-test')).rejects.toThrow();
      rmSync(path, { recursive: true });
      if (before) writeFileSync(path, before);
    };
    const marker = join(own, 'repository.json');
    // Still a well-formed marker in which only the folder differs, so its content must be compared
    // and not just its form.
    const foreign = readFileSync(marker, 'utf8').replace('/repository"', '/elsewhere"');
    await spoilt(join(cache, '__init__.c-9.pyc'), () => writeFileSync(join(cache, '__init__.c-9.pyc'), ''));
    await spoilt(join(extension, 'notes.txt'), () => writeFileSync(join(extension, 'notes.txt'), 'mine'));
    await spoilt(join(own, 'installation-id'), () => symlinkSync(resource, join(own, 'installation-id')));
    await spoilt(marker, () => writeFileSync(marker, foreign));
    // Shows that everything was restored, so each failure above came from its own change alone.
    expect(await link.invoke('self-test')).toMatchObject({ integration: 'installed' });

    writeFileSync(marker, foreign);
    for (const action of ['install', 'uninstall'] as const) {
      await expect(link.invoke(action)).rejects.toThrow('Blender repository marker is invalid');
    }
    // Both the foreign marker and the extension must outlast the refused actions.
    expect([readFileSync(marker, 'utf8'), existsSync(extension)]).toEqual([foreign, true]);
  });

  // Versions may have fewer than three parts: "4" lies below 4.5.0, while "5.0" lies above it.
  test.each([
    ['4.4.9', false],
    ['4', false],
    ['4.5.0', true],
    ['5.0', true],
  ])('version %s can be linked: %s', async (version, compatible) => {
    putBlender(join(home, 'Applications'), version);
    const launched: unknown[][] = [];
    // Keeps the program and its arguments, and leaves out whatever options follow.
    const launch: OutsideTools['launch'] = async (...call) => void launched.push(call.slice(0, 2));
    // `run` is taken off its object here, so it must be bound to keep its `this`.
    const link = adapter({ appPath: undefined, platform: 'darwin', tools: { run: tools.run.bind(tools), launch } });
    expect(await link.invoke('probe')).toMatchObject({
      availability: 'detected',
      detectedVersion: version,
      compatible,
    });
    const opened = link.invoke('open');
    // `launched` is filled by the time the comparison runs, since `opened` is awaited first.
    // "open" answers null, as it discovers nothing.
    if (compatible) expect([await opened, launched]).toEqual([null, [['/usr/bin/open', ['-a', appPath]]]]);
    else await expect(opened).rejects.toThrow('Blender version is unsupported');
  });
});
