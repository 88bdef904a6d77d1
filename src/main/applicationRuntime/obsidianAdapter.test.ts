/*
 * Tests the Obsidian adapter against real files in a temporary home that holds two vaults, a
 * packaged plugin and a made-up Obsidian bundle. A new adapter is built for each action, so
 * whatever carries over from one action to the next must have come from disk. The tests cover the
 * normal life of an installation, switching vaults, refusals, damaged states, and a disk that dies
 * after a given number of steps.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import type { ApplicationAdapterAction } from './adapter.ts';
import { ObsidianAdapter } from './obsidianAdapter.ts';

/**
 * Passing undefined for the ID keeps the default, so a test can change the version alone.
 */
const manifest = (id = 'vantrel-pal-linking', version = '0.1.0') =>
  JSON.stringify({ id, version, isDesktopOnly: true });

let home: string;
let own: string;
let launched: string[][];
let chosen: string | null;
beforeEach(() => {
  home = temporaryFolder();
  own = join(home, '.vantrel-pal/obsidian-integration-v1');
  launched = [];
  // The calendar folder stands for a plugin of another origin, which must survive each
  // installation and removal.
  for (const vault of ['notes', 'diary'])
    mkdirSync(join(home, vault, '.obsidian/plugins/calendar'), { recursive: true });
  chosen = join(home, 'notes');
  lay('resource', { 'main.js': 'the plugin', 'manifest.json': manifest() });
  layObsidian('1.8.10');
});

function lay(folder: string, files: Record<string, string>): void {
  for (const [name, content] of Object.entries(files)) {
    // The trailing '..' cancels the file name, so for 'MacOS/Obsidian' this creates the MacOS
    // folder.
    mkdirSync(join(home, folder, name, '..'), { recursive: true });
    writeFileSync(join(home, folder, name), content);
  }
}

const layObsidian = (version: string) =>
  lay('Applications/Obsidian.app/Contents', {
    'MacOS/Obsidian': '',
    'Info.plist': `<dict><key>CFBundleShortVersionString</key>\n<string>${version}</string></dict>`,
  });

/**
 * Reads the variable chosen only when the adapter asks for a vault, so a test picks the vault by
 * assigning it beforehand. A mortal disk can be passed in to make the action fail partway.
 */
const invoke = (action: ApplicationAdapterAction, disk?: MortalDisk) =>
  new ObsidianAdapter({
    resource: join(home, 'resource'),
    homeDirectory: home,
    outboxDirectory: join(home, '.vantrel-pal/application-runtime-outbox'),
    selectVault: async () => chosen,
    platform: 'linux',
    tools: { launch: async (command, given) => void launched.push([command, ...given]) },
    ...(disk && { disk }),
  }).invoke(action);

const plugins = (vault = 'notes') => join(home, vault, '.obsidian/plugins');
const pluginFolder = (vault?: string) => join(plugins(vault), 'vantrel-pal-linking');
const stateFile = (name: string) => readFileSync(join(own, name), 'utf8');

test('the plugin comes into the chosen vault, stays there without Obsidian, and leaves nothing behind', async () => {
  expect(await invoke('probe')).toMatchObject({ detectedBuild: 'Desktop 1.8.10', integration: 'not_installed' });
  expect(await invoke('install')).toMatchObject({ integration: 'installed', installedExtensionVersion: '0.1.0' });
  expect(stateFile('vault-selection.json')).toBe(`{"schemaVersion":1,"vault":"${join(home, 'notes')}"}\n`);
  const id = stateFile('installation-id');
  // A probe would still say installed here, since it checks the file names and the manifest but
  // not the code. Only the self-test compares bytes.
  writeFileSync(join(pluginFolder(), 'main.js'), 'an older plugin');
  await expect(invoke('self-test')).rejects.toThrow('Installed Obsidian plugin differs');
  expect(await invoke('update')).toMatchObject({ integration: 'installed' });
  // Update replaces the plugin files but keeps the ID it finds.
  expect(stateFile('installation-id')).toBe(id);
  await invoke('open');
  expect(launched).toEqual([[join(home, 'Applications/Obsidian.app/Contents/MacOS/Obsidian')]]);

  // From here the application is gone: self-test and uninstall must still work, while update is
  // refused.
  rmSync(join(home, 'Applications'), { recursive: true });
  expect(await invoke('self-test')).toMatchObject({ availability: 'not_found', integration: 'installed' });
  await expect(invoke('update')).rejects.toThrow('Obsidian is unavailable');
  expect(await invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect([readdirSync(plugins()), readdirSync(own)]).toEqual([['calendar'], []]);

  // Major version 0 is below the oldest supported one, so Obsidian is detected but not compatible.
  layObsidian('0.16.3');
  expect(await invoke('probe')).toMatchObject({ availability: 'detected', compatible: false });
  await expect(invoke('install')).rejects.toThrow('Obsidian version is unsupported');
});

test('another vault gets a plugin of its own, and only that one is taken back', async () => {
  await invoke('install');
  // Installing again overwrites the single vault record, so the adapter forgets the plugin in
  // notes, and uninstall touches diary alone.
  chosen = join(home, 'diary');
  await invoke('install');
  await invoke('uninstall');
  expect([readdirSync(plugins()), readdirSync(plugins('diary'))]).toEqual([
    ['calendar', 'vantrel-pal-linking'],
    ['calendar'],
  ]);
  // A missing vault does not prevent an uninstallation.
  await invoke('install');
  // The record now points to a folder that is gone. Probe calls that broken, but uninstall finds
  // no plugin at the path and just clears the records.
  renameSync(join(home, 'diary'), join(home, 'elsewhere'));
  expect(await invoke('probe')).toMatchObject({ integration: 'broken' });
  expect(await invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
});

test('what is no vault, and what belongs to somebody else, is refused and stays as it is', async () => {
  chosen = null;
  await expect(invoke('install')).rejects.toThrow('Obsidian vault selection was cancelled');
  chosen = join(home, 'resource');
  await expect(invoke('install')).rejects.toThrow('Obsidian vault must contain a real .obsidian directory');
  // The link leads to a genuine .obsidian folder, yet a link in that place does not count as one.
  symlinkSync(join(home, 'notes/.obsidian'), join(chosen, '.obsidian'));
  await expect(invoke('install')).rejects.toThrow('Obsidian vault must contain a real .obsidian directory');
  rmSync(join(chosen, '.obsidian'));
  // The vault is checked before the adapter creates its own folder, so a refused choice leaves no
  // trace.
  expect(existsSync(own)).toBe(false);

  chosen = join(home, 'notes');
  const stranger = { 'manifest.json': manifest('somebody-else'), 'data.json': 'his' };
  lay('notes/.obsidian/plugins/vantrel-pal-linking', stranger);
  await expect(invoke('install')).rejects.toThrow('Obsidian plugin namespace is occupied');
  // This refusal comes later, after the adapter's folder was created but before anything was
  // recorded in it.
  expect(readdirSync(own)).toEqual([]);
  // Writes a record that claims the stranger's folder. Uninstall must go by the manifest in the
  // folder and not by the record alone.
  lay('.vantrel-pal/obsidian-integration-v1', {
    'vault-selection.json': JSON.stringify({ schemaVersion: 1, vault: chosen }),
  });
  await expect(invoke('uninstall')).rejects.toThrow('not owned by Vantrel Pal');
  expect(readdirSync(pluginFolder()).sort()).toEqual(['data.json', 'manifest.json']);
});

test('whatever does not fit is broken, and installing again mends it', async () => {
  // Each fault breaks a different check of the probe. The last record is well-formed JSON, but its
  // vault 'notes' is a relative path, which the schema rejects.
  const faults: [string, () => void][] = [
    ['a third file', () => writeFileSync(join(pluginFolder(), 'data.json'), '{}')],
    ['another version', () => writeFileSync(join(pluginFolder(), 'manifest.json'), manifest(undefined, '0.0.9'))],
    ['no id', () => rmSync(join(own, 'installation-id'))],
    ['no record', () => rmSync(join(own, 'vault-selection.json'))],
    ['a wrong record', () => writeFileSync(join(own, 'vault-selection.json'), '{"schemaVersion":1,"vault":"notes"}')],
  ];
  for (const [fault, happens] of faults) {
    await invoke('install');
    happens();
    expect(await invoke('probe'), fault).toMatchObject({ integration: 'broken' });
    await expect(invoke('self-test'), fault).rejects.toThrow();
    // Works without uninstalling first, because install needs only the manifest's ID to accept the
    // existing folder as its own.
    expect(await invoke('install'), fault).toMatchObject({ integration: 'installed' });
  }
});

test('killed between any two steps, installing or uninstalling again leads out of it', async () => {
  // Uninstalls and checks that nothing but calendar remains among the plugins, staging folders
  // included. Temporary files in the adapter's own folder are tolerated, since a kill in the
  // middle of a write can leave one.
  const clean = async () => {
    expect(await invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
    const ours = readdirSync(own).filter((name) => !name.endsWith('.tmp'));
    expect([readdirSync(plugins()), ours]).toEqual([['calendar'], []]);
  };
  /** Returns the number of steps. */
  const killAtEach = async (
    action: 'install' | 'uninstall',
    before: () => Promise<unknown>,
    way: 'install' | 'none',
  ) => {
    // Lets the disk die one step later in each round until the action finishes with the disk
    // alive. That round's number is returned: if the disk dies for steps 0 to 11 and survives 12,
    // the result is 12.
    for (let step = 0; ; step++) {
      await before();
      const disk = new MortalDisk(step);
      // The failure is expected and says nothing by itself. What counts is the state it leaves
      // behind.
      await invoke(action, disk).catch(() => {});
      if (way === 'install') expect(await invoke('install'), `${step}`).toMatchObject({ integration: 'installed' });
      await clean();
      if (!disk.isDead) return step;
    }
  };
  // After each kill, recovery is tried both by installing again and by going straight to
  // uninstall.
  for (const way of ['install', 'none'] as const) {
    // The lower bounds make sure the kills really happened. If the adapter ignored the given disk,
    // the loop would end at step 0 and prove nothing.
    expect(await killAtEach('install', async () => {}, way)).toBeGreaterThan(9);
    expect(await killAtEach('install', () => invoke('install'), way)).toBeGreaterThan(9);
    expect(await killAtEach('uninstall', () => invoke('install'), way)).toBeGreaterThan(3);
  }
});
