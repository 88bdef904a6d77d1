import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { Disk } from '../base/disk.ts';
import { hastyDisk, MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import type { ApplicationAdapterAction } from './adapter.ts';
import { parseWpsPublishManifest } from './wps/publishManifest.ts';
import { WpsAdapter } from './wpsAdapter.ts';

let home: string;
let addons: string;
let own: string;
let publish: string;
beforeEach(() => {
  home = temporaryFolder();
  const runtimeHome = join(home, 'Library/Containers/com.kingsoft.wpsoffice.mac/Data');
  addons = join(runtimeHome, '.kingsoft/wps/jsaddons');
  own = join(runtimeHome, '.vantrel-pal/wps-integration-v1');
  publish = join(addons, 'publish.xml');
  cpSync(join(import.meta.dirname, '../../../resources/wps-addin/source'), join(home, 'source'), { recursive: true });
  layWps('12.1.2');
});

function lay(path: string, content = ''): void {
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, content);
}

function layWps(version: string, identifier = 'com.kingsoft.wpsoffice.mac'): void {
  const contents = join(home, 'Applications/wpsoffice.app/Contents');
  const value = (key: string, text: string) => `<key>${key}</key>\n<string>${text}</string>`;
  lay(join(contents, 'MacOS/wpsoffice'));
  lay(
    join(contents, 'Info.plist'),
    value('CFBundleIdentifier', identifier) + value('CFBundleShortVersionString', version),
  );
  for (const name of ['jsapiservice', 'jswpsapi', 'jsetapi', 'jswppapi']) {
    lay(join(contents, `Frameworks/office6/${name}.framework/Versions/A/${name}`));
  }
}

const invoke = (action: ApplicationAdapterAction, disk: Disk = hastyDisk) =>
  new WpsAdapter({
    resource: join(home, 'source'),
    homeDirectory: home,
    platform: 'linux',
    tools: { run: () => Promise.reject(new Error('No such tool')), launch: async () => {} },
    disk,
  }).invoke(action);

const foreign = `<?xml version="1.0" encoding="UTF-8"?>
<jsplugins>
  <!-- Ours since spring -->
  <jspluginonline name="Weather" url="https://example.com/?a=1&amp;b=&quot;2&quot;" type="et"/>
  <jsplugin name="Stamp &#x4E2D;" note='  he said "hi" &apos; ' url="stamp"></jsplugin>
</jsplugins>`;
/** The values as WPS reads them. */
const valuesOf = (text: string) => {
  const { offline, online } = parseWpsPublishManifest(text);
  return [...offline, ...online].map((entry) =>
    [...entry].map(([name, value]) => `${name}=${value.replaceAll('&quot;', '"')}`),
  );
};
const foreignValues = () => valuesOf(readFileSync(publish, 'utf8')).filter(([name]) => !name?.includes('vantrel'));

test('three add-ins come and go, and those of others keep every character of their values', async () => {
  lay(publish, foreign);
  expect(await invoke('probe')).toMatchObject({ detectedBuild: 'macOS 12.1.2', integration: 'not_installed' });
  expect(await invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
  expect(await invoke('install')).toMatchObject({ integration: 'installed', installedExtensionVersion: '0.1.0' });
  expect(readFileSync(publish, 'utf8')).toBe(`<?xml version="1.0" encoding="UTF-8"?>
<jsplugins>
  <jsplugin name="Stamp &#x4E2D;" note="  he said &quot;hi&quot; &apos; " url="stamp"/>
${['wps', 'et', 'wpp']
  .map(
    (type) =>
      `  <jsplugin name="vantrel_pal_linking_${type}" type="${type}" url="vantrel_pal_linking_${type}_0.1.0" version="0.1.0" enable="enable_dev" install="null" customDomain=""/>\n`,
  )
  .join('')}  <jspluginonline name="Weather" url="https://example.com/?a=1&amp;b=&quot;2&quot;" type="et"/>
</jsplugins>
`);
  expect(readFileSync(join(addons, 'vantrel_pal_linking_et_0.1.0/main.js'), 'utf8')).toContain('WorkbookAfterSave');
  const bridge = readFileSync(join(own, 'bridge.json'), 'utf8');

  layWps('12.2.0');
  expect(await invoke('probe')).toMatchObject({ integration: 'broken' });
  expect(await invoke('update')).toMatchObject({ integration: 'installed' });
  expect(readFileSync(join(own, 'bridge.json'), 'utf8')).toBe(bridge.replace('12.1.2', '12.2.0'));
  rmSync(join(home, 'Applications'), { recursive: true });
  await expect(invoke('self-test')).rejects.toThrow('WPS Office is unavailable');
  expect(await invoke('uninstall')).toMatchObject({ availability: 'not_found', integration: 'not_installed' });
  expect([readdirSync(addons), readdirSync(own), foreignValues()]).toEqual([['publish.xml'], [], valuesOf(foreign)]);
});

test('the list of add-ins goes again when nobody had one, and stays when somebody had', async () => {
  await invoke('install');
  await invoke('uninstall');
  expect(readdirSync(addons)).toEqual([]);
  lay(publish, '<jsplugins></jsplugins>');
  await invoke('install');
  await invoke('uninstall');
  expect(readFileSync(publish, 'utf8')).toBe('<?xml version="1.0" encoding="UTF-8"?>\n<jsplugins/>\n');
});

test('what is missing of ours is put back by installing and passed over by uninstalling', async () => {
  const entries = () => readFileSync(publish, 'utf8').split('\n');
  const losses: [string, () => void][] = [
    [
      'one entry',
      () =>
        writeFileSync(
          publish,
          entries()
            .filter((line) => !line.includes('"et"'))
            .join('\n'),
        ),
    ],
    ['all of the list', () => rmSync(publish)],
    ['a folder', () => rmSync(join(addons, 'vantrel_pal_linking_wpp_0.1.0'), { recursive: true })],
    ['the bridge', () => rmSync(join(own, 'bridge.json'))],
  ];
  for (const [loss, happens] of losses) {
    await invoke('install');
    happens();
    expect(await invoke('probe'), loss).toMatchObject({ integration: 'broken' });
    expect(await invoke('install'), loss).toMatchObject({ integration: 'installed' });
    happens();
    expect(await invoke('uninstall'), loss).toMatchObject({ integration: 'not_installed' });
    expect(readdirSync(addons), loss).toEqual([]);
  }
});

test('what was changed, and what belongs to others, is refused and stays as it is', async () => {
  const main = join(addons, 'vantrel_pal_linking_wps_0.1.0/main.js');
  lay(main, 'his');
  await expect(invoke('install')).rejects.toThrow();
  expect(readFileSync(main, 'utf8')).toBe('his');
  rmSync(join(main, '..'), { recursive: true });
  for (const text of [
    '<jsplugins><jsplugin name="vantrel_pal_linking_wps" url="his"/></jsplugins>',
    '<jsplugins><jspluginonline name="vantrel_pal_linking_wps"/></jsplugins>',
    '<!DOCTYPE x><jsplugins/>',
    '<jsplugins><jsplugin name="a"/><jsplugin name="a"/></jsplugins>',
    '<jsplugins><jsplugin name="a">text</jsplugin></jsplugins>',
    '<jsplugins><jsplugin name="a"/>',
    '<other/>',
  ]) {
    lay(publish, text);
    await expect(invoke('install'), text).rejects.toThrow('WPS');
    expect(readFileSync(publish, 'utf8')).toBe(text);
    expect(await invoke('probe')).toMatchObject({ integration: 'broken' });
  }
  rmSync(publish);
  await invoke('install');
  appendFileSync(main, ' ');
  for (const action of ['self-test', 'uninstall', 'update'] as const) {
    await expect(invoke(action)).rejects.toThrow('Installed WPS add-in differs');
  }
  expect(existsSync(main)).toBe(true);
});

test('an older version of ours makes room, and add-ins that read documents are never installed', async () => {
  await invoke('install');
  for (const path of [publish, join(own, 'bridge.json'), join(own, 'ownership.json')]) {
    writeFileSync(path, readFileSync(path, 'utf8').replaceAll('0.1.0', '0.0.9'));
  }
  for (const type of ['wps', 'et', 'wpp']) {
    const folder = join(addons, `vantrel_pal_linking_${type}_0`);
    renameSync(`${folder}.1.0`, `${folder}.0.9`);
  }
  expect(await invoke('probe')).toMatchObject({ integration: 'installed', installedExtensionVersion: '0.0.9' });
  expect(await invoke('update')).toMatchObject({ integration: 'installed', installedExtensionVersion: '0.1.0' });
  expect(readdirSync(addons).filter((name) => name.includes('0.0.9'))).toEqual([]);

  appendFileSync(join(home, 'source/runtime.js'), '\nApplication.ActiveDocument;');
  await expect(invoke('update')).rejects.toThrow('WPS add-in privacy contract is invalid');
  layWps('12.0.4');
  expect(await invoke('probe')).toMatchObject({ availability: 'detected', compatible: false });
  layWps('12.1.2', 'com.example.other');
  expect(await invoke('probe')).toMatchObject({ availability: 'not_found' });
});

test('killed between any two steps, installing or uninstalling again leads out of it, and the add-ins of others never suffer', async () => {
  lay(publish, foreign);
  const killAtEach = async (action: 'install' | 'uninstall', isInstalled: boolean) => {
    for (let step = 0; ; step++) {
      if (isInstalled) await invoke('install');
      const disk = new MortalDisk(step);
      await invoke(action, disk).catch(() => {});
      expect(foreignValues(), `${step}`).toEqual(valuesOf(foreign));
      if (step % 2) expect(await invoke('install'), `${step}`).toMatchObject({ integration: 'installed' });
      expect(await invoke('uninstall'), `${step}`).toMatchObject({ integration: 'not_installed' });
      expect(
        readdirSync(addons).filter((name) => !name.endsWith('.tmp')),
        `${step}`,
      ).toEqual(['publish.xml']);
      if (!disk.isDead) return step;
    }
  };
  expect(await killAtEach('install', false)).toBeGreaterThan(50);
  expect(await killAtEach('install', true)).toBeGreaterThan(50);
  expect(await killAtEach('uninstall', true)).toBeGreaterThan(5);
});
