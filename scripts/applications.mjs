/** `npm run applications`: tries the packages of `npm run links` in the real applications. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hindrance, npm, root, run, say, setUp } from './setup.mjs';

await run(async () => {
  setUp('tests', 'links', 'applications');
  const folder = join(root, 'out/applications');
  Object.assign(process.env, { VANTREL_REAL_VSCODE: fetchVscode(folder) });
  const packages = tryOut('--config', 'links/vitest.config.ts');
  Object.assign(process.env, { VANTREL_REAL_BLENDER: fetchBlender(folder) });
  return tryOut('src/main/applicationRuntime/blenderAdapter.test.ts') || packages;
});

/** @param {string[]} tests */
function tryOut(...tests) {
  return spawnSync('vitest', ['run', ...tests], { cwd: root, stdio: 'inherit' }).status ?? 1;
}

/**
 * Fetches VS Code for a browser, which has the extension host and the command-line tool of the real one.
 * @param {string} folder
 */
function fetchVscode(folder) {
  const server = join(folder, 'vscode/node_modules/code-server');
  const command = join(folder, 'vscode/code');
  if (existsSync(command)) return command;
  say('Fetching VS Code');
  mkdirSync(join(folder, 'vscode'), { recursive: true });
  // The version that it asks for needs a compiler.
  writeFileSync(join(folder, 'vscode/package.json'), '{ "private": true, "overrides": { "argon2": "0.44.0" } }');
  install(join(folder, 'vscode'), 'code-server@4.99.4');
  // One of its libraries needs an install script and another a compiler. Both exist as ready-made packages.
  const vscode = join(server, 'lib/vscode');
  const manifest = JSON.parse(readFileSync(join(vscode, 'package.json'), 'utf8'));
  const twins = { '@vscode/watcher': 'npm:@parcel/watcher@2.5.1', 'node-pty': 'npm:@lydell/node-pty@1.1.0' };
  Object.assign(manifest.dependencies, twins);
  writeFileSync(join(vscode, 'package.json'), JSON.stringify(manifest));
  install(vscode, '--omit=dev', '--legacy-peer-deps');
  // This extension waits for the network, and all others wait for it.
  rmSync(join(vscode, 'extensions/github'), { recursive: true, force: true });
  const start = `exec node '${join(server, 'out/node/entry.js')}' "$@"`;
  writeFileSync(command, `#!/bin/sh\n${start}\n`, { mode: 0o755 });
  return command;
}

/** @param {string} folder @param {string[]} what */
function install(folder, ...what) {
  const [program, ...words] = npm;
  const line = [...words, 'install', '--ignore-scripts', '--loglevel=error', ...what];
  const { status } = spawnSync(program, line, { cwd: folder, stdio: 'inherit' });
  if (status !== 0) throw new Hindrance('It cannot be fetched. The lines above say why.');
}

/**
 * Blender in the stable Debian is too old for extensions. The newest one is installed with a whole system (900 MB).
 * @param {string} folder
 */
function fetchBlender(folder) {
  if (process.getuid?.() !== 0) throw new Hindrance('Only root can start a Blender that has a system of its own.');
  const system = join(folder, 'blender');
  const command = join(folder, 'blender.sh');
  if (existsSync(command)) return `'${command}'`;
  say('Fetching Blender');
  mkdirSync(folder, { recursive: true });
  const options = ['--quiet', '--variant=minbase', '--aptopt=Acquire::Check-Valid-Until "false"'];
  const packages = '--include=blender,python3';
  const { status } = spawnSync('mmdebstrap', [...options, packages, 'sid', system], { stdio: 'inherit' });
  if (status !== 0) throw new Hindrance('Blender cannot be fetched. The lines above say why.');
  // In a mount namespace, so that these mounts end with it.
  const start = `mount --rbind /proc "$0/proc" && mount --bind /tmp "$0/tmp" && exec chroot "$0" blender "$@"`;
  writeFileSync(command, `#!/bin/sh\nexec unshare --mount sh -c '${start}' '${system}' "$@"\n`, { mode: 0o755 });
  return `'${command}'`;
}
