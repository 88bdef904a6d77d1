import { execFile, spawnSync } from 'node:child_process';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';

test.each(['18.20.0', '21.7.3', '22.11.0'])('Node %s is told that it is too old', (version) => {
  const pretence = `data:text/javascript,Object.defineProperty(process,'versions',{value:{node:'${version}'}})`;
  const { output } = spawnSync(process.execPath, ['--import', pretence, join(import.meta.dirname, 'start.mjs')], {
    env: { PATH: '' },
    encoding: 'utf8',
  });
  expect(output.join('')).toBe(`The pet needs Node 20.19, or 22.12 and newer. This is Node ${version}.\n`);
});

test.each([
  [
    'who may use sudo',
    `[ "$1" = -n ] || exec "$@"`,
    /for packages\napt-get update .*apt-get install -y .* DPkg::Lock/s,
  ],
  [
    'who may not',
    `[ "$1" = -n ] || echo asked; exit 1`,
    /somebody who may:\n {2}sudo apt-get install -y .*\nasked\n[^\n]*\n$/s,
  ],
])('what the system lacks is named, and installed for a user %s', (_, sudo, outcome) => {
  const folder = temporaryFolder();
  const program = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  program('dpkg-query', `printf 'gjs installed\\nxvfb config-files\\n'`);
  program('sudo', sudo);
  // The first call finds the lock taken.
  program('apt-get', `mkdir ${folder}/busy && echo /var/lib/apt/lists/lock >&2 || echo "apt-get $*"; exit 100`);
  program('sleep', '');

  const onTerminal = `data:text/javascript,process.getuid=()=>1000;process.stdin.isTTY=true`;
  const { status, output } = spawnSync('node', ['--import', onTerminal, join(import.meta.dirname, 'start.mjs')], {
    env: { ...process.env, PATH: `${folder}:${process.env.PATH}`, DISPLAY: '' },
    encoding: 'utf8',
  });
  const said = output.join('');
  expect(status).toBe(1);
  expect(said).toMatch(/missing: gir1.2-gtk-3.0 .* xvfb openbox/);
  expect(said).toMatch(outcome);
});

test('of two commands at the same time one builds, and the other waits for it', async () => {
  const folder = temporaryFolder();
  for (const name of ['scripts', 'src', 'links', 'node_modules']) mkdirSync(join(folder, name));
  for (const name of ['package-lock.json', 'node_modules/.package-lock.json', 'vite.config.ts']) {
    writeFileSync(join(folder, name), '{ "packages": {} }');
  }
  copyFileSync(join(import.meta.dirname, 'setup.mjs'), join(folder, 'scripts/setup.mjs'));
  // A second build would fail.
  writeFileSync(join(folder, 'scripts/build.ts'), `setTimeout(() => require('node:fs').mkdirSync('out'), 500);`);
  const command = `import('./scripts/setup.mjs').then(({ run, setUp }) => run(async () => setUp() ?? 0))`;
  const start = () => promisify(execFile)('node', ['-e', command], { cwd: folder });
  const [one, other] = await Promise.all([start(), start()]);
  expect(`${one.stdout}${other.stdout}`.match(/Building/g)).toHaveLength(1);
});
