import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { VscodeAdapter, type VscodeAdapterGiven } from './vscodeAdapter.ts';

let home: string;
let profile: string;
beforeEach(() => {
  home = temporaryFolder({ beginning: 'home with blanks-' });
  profile = join(home, 'extensions');
  mkdirSync(profile);
  write('vantrel.vsix', 'x'.repeat(600));
  // Answers as the real tool does, and counts its calls.
  write(
    'code',
    `#!/bin/sh
echo "$*" >> '${home}/asked'
cd '${profile}'
case "$*" in
  *--version) printf '1.104.2\\r\\nabcdef\\nx64\\n' ;;
  *--list*) [ ! -e broken ] || exit 1; echo 'other.vantrel.vantrel-pal@9.9.9'; cat extensions.json 2> /dev/null; true ;;
  *--install-extension*--force) echo ' Vantrel.vantrel-pal@0.1.0' > extensions.json ;;
  *--uninstall-extension\\ vantrel.vantrel-pal) : > extensions.json ;;
esac
`,
    0o755,
  );
});

const write = (name: string, content: string, mode = 0o644) => writeFileSync(join(home, name), content, { mode });
const asked = () =>
  existsSync(join(home, 'asked')) ? readFileSync(join(home, 'asked'), 'utf8').split('\n').length - 1 : 0;
const tools = new OutsideTools({ environment: process.env });
const adapter = (changes: Partial<VscodeAdapterGiven> = {}) =>
  new VscodeAdapter({
    resource: join(home, 'vantrel.vsix'),
    integrationDirectory: join(home, 'integrations/vscode'),
    homeDirectory: home,
    platform: 'linux',
    environment: { PATH: '' },
    tools,
    command: join(home, 'code'),
    extensionsDirectory: profile,
    ...changes,
  });

test('the extension comes and goes through the tool, which is asked only after changes', async () => {
  const vscode = adapter();
  const found = { availability: 'detected', detectedVersion: '1.104.2', detectedProduct: 'Visual Studio Code' };
  expect(await vscode.invoke('probe')).toMatchObject({ ...found, integration: 'not_installed' });
  await expect(vscode.invoke('self-test')).rejects.toThrow('VS Code extension is not current');
  expect(await vscode.invoke('install')).toMatchObject({
    integration: 'installed',
    installedExtensionVersion: '0.1.0',
  });
  const copy = join(home, 'integrations/vscode/vantrel.vsix');
  expect([statSync(copy).mode & 0o777, statSync(join(copy, '..')).mode & 0o777]).toEqual([0o600, 0o700]);

  const before = asked();
  for (let i = 0; i < 3; i++) expect(await vscode.invoke('probe')).toMatchObject({ integration: 'installed' });
  expect(asked()).toBe(before);
  await vscode.invoke('self-test');
  expect(asked()).toBe(before + 2);

  // The user updates the extension, then VS Code breaks.
  writeFileSync(join(profile, 'extensions.json'), 'vantrel.vantrel-pal@0.2.0-beta\n');
  expect(await vscode.invoke('probe')).toMatchObject({
    integration: 'installed',
    installedExtensionVersion: '0.2.0-beta',
  });
  await expect(vscode.invoke('self-test')).rejects.toThrow('VS Code extension is not current');
  writeFileSync(join(profile, 'broken'), '');
  writeFileSync(join(profile, 'extensions.json'), 'vantrel.vantrel-pal@\n');
  for (let i = 0; i < 2; i++) {
    expect(await vscode.invoke('probe')).toMatchObject({ integration: 'broken', detectedVersion: null });
  }
  rmSync(join(profile, 'broken'));
  expect(await vscode.invoke('probe')).toMatchObject({ integration: 'not_installed' });
  expect(await vscode.invoke('uninstall')).toMatchObject({ integration: 'not_installed' });
});

test('it opens with the programs that its tool needs, and only from a place that is sure', async () => {
  const launch = vi.fn(async () => {});
  await adapter({ tools: { run: tools.run, launch }, environment: { PATH: '/own:/usr/bin:/own' } }).invoke('open');
  expect(launch).toHaveBeenCalledWith(join(home, 'code'), ['--extensions-dir', profile, '--new-window'], {
    environment: { PATH: '/own:/usr/bin:/usr/local/bin:/bin' },
  });

  // Without LOCALAPPDATA there is no place to search on Windows, and the working folder must not count as one.
  const folder = process.cwd();
  mkdirSync(join(home, 'Programs/Microsoft VS Code/bin'), { recursive: true });
  write('Programs/Microsoft VS Code/bin/code.cmd', '', 0o755);
  process.chdir(home);
  try {
    const windows = adapter({ platform: 'win32', command: undefined, environment: {} });
    expect(await windows.invoke('probe')).toMatchObject({ availability: 'not_found' });
    await expect(windows.invoke('install')).rejects.toThrow('VS Code CLI is unavailable');
    write('vantrel.vsix', 'cut off');
    await expect(windows.invoke('self-test')).rejects.toThrow('VS Code extension package is incomplete');
  } finally {
    process.chdir(folder);
  }
});
