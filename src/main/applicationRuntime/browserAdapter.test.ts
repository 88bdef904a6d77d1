/*
 * Runs the browser adapter against real files in a temporary home folder, with small fake browser
 * bundles and the extension from the resources. Helpers build the bundles and the adapter, and
 * record launches instead of performing them. Most checks compare the files before and after an
 * action, so a leftover or a lost file shows up as well as a wrong answer. Disks that fail or die
 * midway show what an interrupted installation leaves behind.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { systemDisk } from '../base/disk.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { emptyApplicationDiscovery } from './adapter.ts';
import { nativeMessagingHostName, pinnedBrowserExtensionOrigin } from './browser/identity.ts';
import { BrowserAdapter, type BrowserAdapterGiven } from './browserAdapter.ts';

const resource = join(import.meta.dirname, '../../../resources/browser-extension');

let home: string;
let own: string;
let launched: string[][];
beforeEach(() => {
  // The apostrophe ends up in the paths below this folder, so a launcher that quotes them badly
  // fails when a test runs it.
  home = temporaryFolder({ beginning: "home's-" });
  // The adapter gets no folder of its own here, so this must match the default that it derives
  // from the home folder.
  own = join(home, '.vantrel-pal/browser-integration-v1');
  launched = [];
});

/**
 * Takes a path relative to the home folder. The mode counts only for a new file: writing over an
 * existing one keeps the mode it has.
 */
const put = (path: string, content: string, mode = 0o644) => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), content, { mode });
};

/**
 * Makes just what `findBrowserProduct` asks for: a folder with a known name, an executable program
 * and a version. It lies outside the usual places, so its path must be given to the adapter.
 */
function browser(name: 'Google Chrome' | 'Microsoft Edge', version: string): string {
  put(`${name}.app/Contents/MacOS/${name}`, '', 0o755);
  put(`${name}.app/Contents/Info.plist`, `<key>CFBundleShortVersionString</key> <string>${version}</string>`);
  return join(home, `${name}.app`);
}

/**
 * The platform is fixed, so the tests do not depend on the system they run on. `changes` comes
 * last and can replace any of these values.
 */
const adapter = (browserAppPaths: string[], changes: Partial<BrowserAdapterGiven> = {}) =>
  new BrowserAdapter({
    platform: 'darwin',
    homeDirectory: home,
    resource,
    nativeHostExecutablePath: process.execPath,
    nativeHostAppPath: join(home, 'the pet'),
    browserAppPaths,
    tools: {
      // Stores the command and its arguments as one flat list.
      launch: async (...[command, given]) => {
        launched.push([command, ...given]);
      },
    },
    ...changes,
  });

const manifestOf = (folder: string) =>
  join(home, 'Library/Application Support', folder, 'NativeMessagingHosts', `${nativeMessagingHostName}.json`);
/**
 * Drops the bits for the kind of file: 0o100644 becomes 0o644.
 */
const modeOf = (path: string) => statSync(path).mode & 0o777;

/** Every file in the home folder with its content and mode. */
const everything = () =>
  readdirSync(home, { recursive: true, encoding: 'utf8' })
    .map((name) => join(home, name))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile())
    .map((path) => [path, readFileSync(path, 'utf8'), modeOf(path)])
    .sort();

// The steps build on each other: each one starts from the files that the one before has left.
test('both browsers are linked, updated and let go, and the installation keeps its id until then', async () => {
  const links = adapter([browser('Google Chrome', '131.0.1'), browser('Microsoft Edge', '130.2')], {
    nativeHostEnvironment: { VANTREL_BROWSER_NATIVE_OUTBOX_DIR: join(home, 'out') },
  });
  // Taken before the first probe, so the comparison at the end would also reveal files written by
  // a probe or by the refused self-test.
  const before = everything();
  expect(await links.invoke('probe')).toMatchObject({ integration: 'not_installed', installedExtensionVersion: null });
  await expect(links.invoke('self-test')).rejects.toThrow('Browser integration is not current');
  const installed = {
    availability: 'detected',
    detectedVersion: '131.0.1 / 130.2',
    detectedProduct: 'Google Chrome + Microsoft Edge',
    detectedBuild: 'Chrome 131.0.1 · Edge 130.2',
    compatible: true,
    integration: 'installed',
    installedExtensionVersion: '0.1.0',
  };
  expect(await links.invoke('install')).toEqual(installed);
  expect(await links.invoke('self-test')).toEqual(installed);

  const launcher = join(own, 'vantrel-browser-native-host');
  for (const manifest of [manifestOf('Google/Chrome'), manifestOf('Microsoft Edge')]) {
    expect(JSON.parse(readFileSync(manifest, 'utf8'))).toEqual({
      name: nativeMessagingHostName,
      description: 'Vantrel Pal metadata-only browser bridge',
      path: launcher,
      type: 'stdio',
      allowed_origins: [pinnedBrowserExtensionOrigin],
    });
  }
  // The launcher must be executable for its owner, while a file of the extension needs no such
  // bit. Nobody else gets access to either.
  expect([own, launcher, join(own, 'extension/options.js')].map(modeOf)).toEqual([0o700, 0o700, 0o600]);
  // Plays the application that the launcher starts. It prints the variable from the adapter's
  // environment and the arguments passed on, and "two words" must arrive as one argument. Being
  // written after `before`, it has to go again before the last comparison.
  put('the pet', 'console.log(process.env.VANTREL_BROWSER_NATIVE_OUTBOX_DIR, ...process.argv.slice(2))');
  expect(execFileSync(launcher, ['one', 'two words'], { encoding: 'utf8' })).toBe(`${home}/out one two words\n`);

  const id = readFileSync(join(own, 'installation-id'), 'utf8');
  await links.invoke('update');
  expect(readFileSync(join(own, 'installation-id'), 'utf8')).toBe(id);
  await links.invoke('open');
  // Two browsers are linked, but only the first one is opened.
  expect(launched).toEqual([
    ['/usr/bin/open', '-a', join(home, 'Google Chrome.app'), 'chrome://extensions/'],
    ['/usr/bin/open', '-R', join(own, 'extension')],
  ]);

  expect(await links.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  rmSync(join(home, 'the pet'));
  // Compares files only, so empty folders may remain.
  expect(everything()).toEqual(before);
  await links.invoke('install');
  // Uninstalling has removed the id, so the new installation draws another one.
  expect(readFileSync(join(own, 'installation-id'), 'utf8')).not.toBe(id);
});

// Each failure happens during an update of a working installation, which must come out with the
// same contents and modes.
test('an installation that fails at any point leaves the working one as it was', async () => {
  const appPaths = [browser('Google Chrome', '131'), browser('Microsoft Edge', '131')];
  // Only Chrome is linked at first. The update with both browsers must therefore create a manifest
  // for Edge, and take back the rest when that fails.
  await adapter(appPaths.slice(0, 1)).invoke('install');
  const before = everything();
  const fails = (step: 'rename' | 'write', part: string) => ({
    ...systemDisk,
    // Replaces a single operation of the disk. It fails when any argument contains `part`, whether
    // source, target or content, and otherwise does the real work.
    [step]: (...given: [never, never, never]) => {
      if (given.some((path) => String(path).includes(part))) throw new Error('Disk full');
      systemDisk[step](...given);
    },
  });
  const edge = dirname(manifestOf('Microsoft Edge'));
  // Spreads the failure over copying the extension, swapping its folder, and replacing the
  // launcher, the id and the manifests.
  for (const disk of [
    fails('write', 'site-slot-8.js'),
    fails('rename', '.backup'),
    fails('rename', '.staging'),
    fails('rename', 'vantrel-browser-native-host'),
    fails('rename', 'installation-id'),
    fails('write', edge),
  ]) {
    // Another application path changes the launcher, so a new launcher left behind would not go
    // unnoticed.
    const moved = { disk, nativeHostAppPath: join(home, 'moved') };
    await expect(adapter(appPaths, moved).invoke('update')).rejects.toThrow('Disk full');
    expect(everything()).toEqual(before);
  }
});

test('killed at any step, an installation is old, new or broken, and the next one mends it', async () => {
  const appPaths = [browser('Google Chrome', '131')];
  let kills = 0;
  // Gives the disk a larger allowance in each round, until an installation gets through without
  // the disk dying.
  for (let isKilled = true; isKilled; kills += 5) {
    const disk = new MortalDisk(kills);
    await adapter(appPaths, { disk })
      .invoke('install')
      .catch(() => {});
    isKilled = disk.isDead;
    // Uses a working disk and whatever the killed attempt has left.
    expect(await adapter(appPaths).invoke('install')).toMatchObject({ integration: 'installed' });
    // Half-written temporary files may stay, since nothing reads them.
    const files = readdirSync(own).filter((name) => !name.startsWith('.vantrel-browser-'));
    // The exact list also rules out a forgotten staging or backup folder.
    expect(files.sort()).toEqual(['extension', 'installation-id', 'vantrel-browser-native-host']);
    // The allowance is odd in every second round: 5, 15, 25. The round after it starts without an
    // installation, the others on top of one, so both cases are interrupted.
    if (kills % 2) await adapter(appPaths).invoke('uninstall');
  }
  // Makes sure that the loop did not end early. `kills` grows by 5 after the last round too, so
  // the smallest value that passes is 35, with a last round of 30.
  expect(kills).toBeGreaterThan(30);
});

test('files of others and damaged ones are told apart from ours, and stay', async () => {
  const appPaths = [browser('Google Chrome', '131')];
  const links = adapter(appPaths);
  const manifest = manifestOf('Google/Chrome');
  // `put` adds the home folder itself, so that part and its slash are cut off.
  const path = manifest.slice(home.length + 1);
  const ours = { name: nativeMessagingHostName, description: '', path: '/old', type: 'stdio' };
  const broken = { integration: 'broken' };

  // One text is no manifest at all, the other is well formed but carries a foreign name. Both are
  // reported as broken and must survive the attempt to install.
  for (const [content, failure] of [
    ['rubbish', 'Browser native host manifest is invalid'],
    [JSON.stringify({ ...ours, name: 'com.other', allowed_origins: [] }), 'Browser native host namespace is occupied'],
  ] as const) {
    put(path, content);
    expect(await links.invoke('probe')).toMatchObject(broken);
    await expect(links.invoke('install')).rejects.toThrow(failure);
    expect(readFileSync(manifest, 'utf8')).toBe(content);
    // The folder exists but is empty: the refusal comes after it is prepared and before anything
    // is put there.
    expect(readdirSync(own)).toEqual([]);
  }

  // Has our name but serves another extension. Uninstalling spares it, while installing may
  // replace it, since only the name is compared there.
  const elsewhere = JSON.stringify({ ...ours, allowed_origins: ['chrome-extension://other/'] });
  put(path, elsewhere);
  await links.invoke('uninstall');
  expect(readFileSync(manifest, 'utf8')).toBe(elsewhere);
  expect(await links.invoke('install')).toMatchObject({ integration: 'installed' });

  // One stray file is enough to fail the check of the package, so no version is reported.
  writeFileSync(join(own, 'extension/.DS_Store'), '');
  expect(await links.invoke('probe')).toMatchObject({ ...broken, installedExtensionVersion: null });
  await links.invoke('install');
  // Here the package is intact and just the launcher lost its execute bit, so the version is still
  // known.
  chmodSync(join(own, 'vantrel-browser-native-host'), 0o600);
  expect(await links.invoke('probe')).toMatchObject({ ...broken, installedExtensionVersion: '0.1.0' });

  rmSync(join(own, 'extension'), { recursive: true });
  // Removing or replacing the folder through this link would hit the home folder. The bundle
  // checked at the end lies in there and must still exist.
  symlinkSync(home, join(own, 'extension'));
  for (const action of ['install', 'uninstall'] as const) {
    await expect(links.invoke(action)).rejects.toThrow('Browser extension target must be a real directory');
  }
  expect(existsSync(appPaths[0]!)).toBe(true);
});

test('nothing is found on other systems, and old browsers take nothing', async () => {
  // 119 is below the required 120, and one such browser makes the pair incompatible, although Edge
  // is new enough.
  const appPaths = [browser('Google Chrome', '119.0'), browser('Microsoft Edge', '130')];
  expect(await adapter(appPaths, { platform: 'linux' }).invoke('probe')).toEqual(emptyApplicationDiscovery);
  // An empty list is not replaced by the usual places, so browsers installed on the machine that
  // runs the test play no part.
  await expect(adapter([]).invoke('uninstall')).rejects.toThrow('Chrome or Edge is unavailable');
  const links = adapter(appPaths);
  expect(await links.invoke('probe')).toMatchObject({ compatible: false, integration: 'not_installed' });
  await expect(links.invoke('open')).rejects.toThrow('Chrome or Edge version is unsupported');
  const program = { nativeHostEnvironment: { PATH: '/tmp' } };
  await expect(adapter(appPaths.slice(1), program).invoke('install')).rejects.toThrow(
    'Browser native host environment is invalid',
  );
  // The environment is checked before the first file of the installation is written.
  expect(readdirSync(own)).toEqual([]);
});

test('the extension may learn little, has the identity that the host expects, and cannot become more curious', async () => {
  const manifest = JSON.parse(readFileSync(join(resource, 'manifest.json'), 'utf8'));
  // Chrome derives the id of an extension from its public key: the first 32 hexadecimal digits of
  // the SHA-256 hash, written with the letters a to p. Digit 0 becomes character 97, "a", and
  // digit f becomes 97 + 15 = 112, "p". A changed key would give an id that the native host does
  // not accept.
  const digits = createHash('sha256').update(Buffer.from(manifest.key, 'base64')).digest('hex').slice(0, 32);
  const id = [...digits].map((digit) => String.fromCharCode(97 + Number.parseInt(digit, 16))).join('');
  expect(`chrome-extension://${id}/`).toBe(pinnedBrowserExtensionOrigin);
  // The worker is plain JavaScript that repeats the name, so nothing but this check keeps the two
  // equal.
  expect(readFileSync(join(resource, 'service-worker.js'), 'utf8')).toContain(`'${nativeMessagingHostName}'`);
  expect(manifest).toMatchObject({
    optional_host_permissions: ['https://*/*', 'http://localhost/*', 'http://127.0.0.1/*'],
    options_page: 'options.html',
    background: { service_worker: 'service-worker.js' },
  });

  // Each row spoils one file of an otherwise valid package. The last text needs to be just a part
  // of the error message.
  const curious: [file: string, content: string, failure: string][] = [
    ['manifest.json', '', 'Browser extension manifest contract differs'],
    ['manifest.json', JSON.stringify({ ...manifest, minimum_chrome_version: 120 }), 'contract differs'],
    ['manifest.json', JSON.stringify({ ...manifest, permissions: [...manifest.permissions, 'tabs'] }), 'differs'],
    ['manifest.json', JSON.stringify({ ...manifest, x: 'tabs' }), 'has forbidden permission "tabs"'],
    ['service-worker.js', 'chrome.downloads.search()', 'reads forbidden metadata: downloads.search'],
    ['site-slot-4.js', 'document.title', 'reads forbidden content: document.'],
    ['more.js', '', 'Browser extension package inventory differs'],
  ];
  const links = adapter([browser('Google Chrome', '131')]);
  for (const [file, content, failure] of curious) {
    const changed = join(home, 'changed');
    // Every round starts from a fresh copy, so an error can come only from the file of its own
    // row.
    cpSync(resource, changed, { recursive: true });
    writeFileSync(join(changed, file), content);
    links.setResourcePath(changed);
    await expect(links.invoke('install')).rejects.toThrow(failure);
    rmSync(changed, { recursive: true });
  }
});
