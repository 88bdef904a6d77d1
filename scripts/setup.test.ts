import { execFile, spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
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

/** A project whose npm and build take a moment, and fail when another of them is at work. */
function smallProject() {
  const folder = temporaryFolder();
  for (const name of ['scripts', 'src', 'links', 'node_modules']) mkdirSync(join(folder, name));
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text);
  write('package-lock.json', '{ "packages": { "node_modules/library": {} } }');
  write('vite.config.ts', '');
  copyFileSync(join(import.meta.dirname, 'setup.mjs'), join(folder, 'scripts/setup.mjs'));
  const program = (result: string) => `const fs = require('node:fs');
    if (fs.existsSync('deadly')) process.kill(process.pid, 'SIGKILL');
    fs.mkdirSync('busy');
    setTimeout(() => { ${result}; fs.rmdirSync('busy'); }, 500);`;
  const install = (name: string) => `fs.cpSync('package-lock.json', 'node_modules/${name}')`;
  write('npm-cli.js', program(`${install('library/package.json')}; ${install('.package-lock.json')}`));
  write('scripts/build.ts', program(`fs.mkdirSync('out/main', { recursive: true })`));
  const command = `import('./scripts/setup.mjs').then(({ run, setUp }) => run(async () => setUp() ?? 0))`;
  const env = { ...process.env, npm_execpath: join(folder, 'npm-cli.js'), npm_node_execpath: process.execPath };
  /** Resolves to what it does, and "failed" at the end if it did. */
  const start = (signal?: AbortSignal) =>
    new Promise<string[]>((resolve) => {
      execFile('node', ['-e', command], { cwd: folder, env, signal }, (error, said) =>
        resolve([...(said.match(/Fetching|Building/g) ?? []), ...(error ? ['failed'] : [])]),
      );
    });
  return { folder, write, start };
}

test('of several commands one does the work, also while the npm of an earlier one outlives it', async () => {
  const { folder, start } = smallProject();
  const end = new AbortController();
  const ended = start(end.signal);
  await vi.waitUntil(() => existsSync(join(folder, 'busy')));
  end.abort();
  const done = await Promise.all([ended, start(), start()]);
  expect(done.flat().sort()).toEqual(['Building', 'Fetching', 'failed']);
});

test('what is missing, or was killed half way, is done again', async () => {
  const { folder, write, start } = smallProject();
  const startDeadly = async () => {
    write('deadly', '');
    const done = await start();
    rmSync(join(folder, 'deadly'));
    return done;
  };
  write('node_modules/.package-lock.json', '{ "pack');
  expect([await startDeadly(), await start()]).toEqual([
    ['Fetching', 'failed'],
    ['Fetching', 'Building'],
  ]);
  rmSync(join(folder, 'node_modules/library'), { recursive: true });
  expect(await start()).toEqual(['Fetching']);
  write('src/new.ts', '');
  expect([await startDeadly(), await start(), await start()]).toEqual([['Building', 'failed'], ['Building'], []]);
});
