/*
 * Runs the real adapter against fake IDE bundles in a temporary home folder and looks at the files
 * it leaves there. `adapter()` builds a new adapter over the same home at each call, so nothing
 * but the disk carries over from one action to the next. The plugin archives are either the
 * bundled one or small ZIP files built in memory around a chosen description. `launched` gathers
 * the arguments of each launch, so no IDE is started.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { beforeEach, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { makeIde } from '../../../../test/fakes/ide.ts';
import { MortalDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { JetbrainsAdapter, type JetbrainsAdapterGiven } from './jetbrainsAdapter.ts';

const jarName = 'vantrel-pal-jetbrains-0.1.0.jar';
const resource = join(import.meta.dirname, '../../../../resources/jetbrains-plugin', jarName);

let home: string;
let launched: unknown[][];
beforeEach(() => {
  home = temporaryFolder();
  launched = [];
});

/**
 * `given` is spread last, so a test can replace any default. `home` is read at the call, after
 * `beforeEach` has set it.
 */
const adapter = (given: Partial<JetbrainsAdapterGiven> = {}) =>
  new JetbrainsAdapter({
    resource,
    platform: 'darwin',
    architecture: 'arm64',
    homeDirectory: home,
    tools: { launch: async (...start) => void launched.push(start) },
    ...given,
  });

const addIde = (name: string, changes?: object) => makeIde(join(home, 'Applications'), name, changes);
/**
 * For WebStorm this gives `Library/Application Support/JetBrains/WebStorm2024.3/plugins` below the
 * home folder.
 */
const pluginsOf = (name: string, vendor = 'JetBrains') =>
  join(home, 'Library/Application Support', vendor, `${name}2024.3/plugins`);

/** A plugin archive with this description, filled up to a valid size. */
function pluginWith(description: string): Promise<Buffer> {
  const zip = new ZipFile();
  // Stored without compression, these 600 bytes lift the archive over the minimum of 512.
  // Compressed zeros would shrink to almost nothing, and the archive would be refused for its size
  // before its description is read.
  zip.addBuffer(Buffer.alloc(600), 'classes', { compress: false });
  zip.addBuffer(Buffer.from(description), 'META-INF/plugin.xml');
  zip.end();
  return buffer(zip.outputStream);
}

test('the plugin comes into the IDE, is checked against ours, and goes without a trace', async () => {
  addIde('WebStorm');
  const plugins = pluginsOf('WebStorm');
  const found = { availability: 'detected', detectedProduct: 'WebStorm', detectedVersion: '2024.3', compatible: true };
  expect(await adapter().invoke('probe')).toMatchObject({ ...found, integration: 'not_installed' });
  await expect(adapter().invoke('self-test')).rejects.toThrow();

  const installed = { ...found, integration: 'installed', installedExtensionVersion: '0.1.0' };
  expect(await adapter().invoke('install')).toMatchObject(installed);
  expect(readFileSync(join(plugins, jarName))).toEqual(readFileSync(resource));
  expect(await adapter().invoke('self-test')).toMatchObject(installed);

  // Right version, other bytes: a probe would still call this installed, and only the byte
  // comparison of the self-test tells it from ours. An update then puts the bundled archive back.
  writeFileSync(join(plugins, jarName), await pluginWith('<version> 0.1.0 </version>'));
  await expect(adapter().invoke('self-test')).rejects.toThrow('Installed JetBrains plugin differs');
  expect(await adapter().invoke('update')).toMatchObject(installed);

  // The version is part of the file name, so uninstalling takes away the 0.1.0 jar and leaves this
  // one. A second uninstall finds no jar and must still succeed.
  writeFileSync(join(plugins, 'vantrel-pal-jetbrains-0.0.9.jar'), 'older');
  expect(await adapter().invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect(readdirSync(plugins)).toEqual(['vantrel-pal-jetbrains-0.0.9.jar']);
  expect(await adapter().invoke('uninstall')).toMatchObject({ integration: 'not_installed' });

  expect(await adapter({ openArguments: ['--new'] }).invoke('open')).toBeNull();
  expect(launched).toEqual([
    [expect.stringMatching(/WebStorm.app\/Contents\/MacOS\/ide$/), ['--new'], expect.anything()],
  ]);
});

test('the first IDE that can take the plugin is the one; an old one alone is shown and left alone', async () => {
  expect(await adapter().invoke('probe')).toMatchObject({ availability: 'not_found' });
  await expect(adapter().invoke('install')).rejects.toThrow('JetBrains IDE is unavailable');

  // Build 242 is below the oldest accepted build, 243. With no better IDE around, the probe still
  // shows it, but every other action rejects.
  addIde('IntelliJ IDEA', { buildNumber: '242.9999.1' });
  expect(await adapter().invoke('probe')).toMatchObject({ detectedBuild: '242.9999.1', compatible: false });
  for (const action of ['install', 'update', 'uninstall', 'self-test', 'open'] as const)
    await expect(adapter().invoke(action)).rejects.toThrow('JetBrains IDE build is unsupported');

  // The next three are passed over: WebStorm has a launcher for Linux alone, GoLand's launcher is
  // not executable, and CLion's data folder would lead out of its vendor's folder. That makes
  // Rider the first compatible one.
  const forOthers = [{ os: 'Linux', arch: 'aarch64', launcherPath: 'bin/idea' }];
  addIde('WebStorm', { launch: forOthers });
  chmodSync(join(addIde('GoLand'), 'Contents/MacOS/ide'), 0o644);
  addIde('CLion', { dataDirectoryName: '..' });
  const rider = addIde('Rider');
  expect(await adapter().invoke('probe')).toMatchObject({ detectedProduct: 'Rider' });
  expect(await adapter({ architecture: 'x64' }).invoke('probe')).toMatchObject({ detectedProduct: 'Rider' });
  expect(await adapter({ platform: 'linux' }).invoke('probe')).toMatchObject({ availability: 'not_found' });
  // Outside macOS no folders are searched, but a bundle named by `idePath` is read in the same way
  // on each platform.
  expect(await adapter({ platform: 'linux', idePath: rider }).invoke('probe')).toMatchObject({ compatible: true });
});

test('Android Studio gets the plugin where it looks for plugins', async () => {
  // The vendor replaces the default `JetBrains` in the path of the plugins folder.
  addIde('Android Studio', { productVendor: 'Google' });
  await adapter().invoke('install');
  expect(readdirSync(pluginsOf('Android Studio', 'Google'))).toEqual([jarName]);
});

test('whatever else lies in the place of the plugin is told apart, and no link is followed', async () => {
  addIde('PyCharm');
  const plugins = pluginsOf('PyCharm');
  const jar = join(plugins, jarName);
  mkdirSync(plugins, { recursive: true });
  const look = async () => (await adapter().invoke('probe'))?.integration;
  // Unpacked, the description has 24 + 65,536 = 65,560 bytes, 24 over the limit, while the spaces
  // compress to very little.
  const huge = await pluginWith(`<version>0.1.0</version>${' '.repeat(65_536)}`);
  // The first text is shorter than 512 bytes; the second is long enough but no ZIP file. An older
  // version counts as installed, since the probe reports the version without comparing it.
  for (const [content, integration] of [
    ['x'.repeat(100), 'broken'],
    ['x'.repeat(1000), 'broken'],
    [huge, 'broken'],
    [await pluginWith('<idea-plugin/>'), 'not_installed'],
    [await pluginWith('<version>0.0.9</version>'), 'installed'],
  ] as const) {
    writeFileSync(jar, content);
    expect(await look()).toBe(integration);
  }
  const stranger = join(home, 'stranger.jar');
  writeFileSync(stranger, huge);
  for (const [path, refusal] of [
    [stranger, 'Bundled JetBrains plugin|too large'],
    [join(home, 'none.jar'), 'ENOENT'],
  ] as const) {
    const unable = adapter();
    expect(() => unable.setResourcePath('plugin.jar')).toThrow('JetBrains plugin path must be absolute');
    unable.setResourcePath(path);
    await expect(unable.invoke('install')).rejects.toThrow(new RegExp(refusal));
  }
  // Both installs failed while reading the bundled archive, before touching the plugins folder, so
  // 0.0.9 from the last round above is still there.
  expect(await look()).toBe('installed');

  rmSync(jar);
  symlinkSync(stranger, jar);
  expect(await look()).toBe('broken');
  for (const action of ['install', 'uninstall'] as const)
    await expect(adapter().invoke(action)).rejects.toThrow('JetBrains plugin target must be a regular file');
  rmSync(plugins, { recursive: true });
  symlinkSync(home, plugins);
  await expect(adapter().invoke('install')).rejects.toThrow('JetBrains plugins directory must be a real directory');
  // Had a link been followed, the stranger's bytes would differ or a jar would lie in the home
  // folder.
  expect([readFileSync(stranger).equals(huge), existsSync(join(home, jarName))]).toEqual([true, false]);
});

test('killed at any step, an update leaves the old plugin or the new one, and the next one clears up', async () => {
  addIde('Rider');
  const plugins = pluginsOf('Rider');
  const jar = join(plugins, jarName);
  const old = await pluginWith('<version>0.0.9</version>');
  const current = readFileSync(resource);
  let kills = 0;
  // The number given to the disk grows with each round, so its death moves on through the steps of
  // the update. The first round that ends with the disk alive is the last.
  for (let isKilled = true; isKilled; kills++) {
    mkdirSync(plugins, { recursive: true });
    writeFileSync(jar, old);
    const disk = new MortalDisk(kills);
    await adapter({ disk })
      .invoke('update')
      .catch(() => {});
    isKilled = disk.isDead;
    // This throws if the jar is missing, so a moment without any plugin would fail the test too.
    const left = readFileSync(jar);
    expect(left.equals(old) || left.equals(current)).toBe(true);
    // With an ordinary disk the update must finish and leave no staging files behind.
    await adapter().invoke('update');
    expect(readdirSync(plugins)).toEqual([jarName]);
  }
  // The last, unharmed round is counted as well, so at least four rounds were killed. An adapter
  // that ignored the given disk would end the loop after one round.
  expect(kills).toBeGreaterThan(4);
});
