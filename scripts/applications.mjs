/** `npm run applications`: tries what `npm run links` has packed in the programs that it is made for. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hindrance, root, run, say, setUp } from './setup.mjs';

await run(async () => {
  setUp('tests', 'links', 'applications');
  const packages = tryOut('--config', 'links/vitest.config.ts');
  const VANTREL_REAL_BLENDER = fetchBlender(join(root, 'out/applications'));
  Object.assign(process.env, { VANTREL_REAL_BLENDER });
  return tryOut('src/main/applicationRuntime/blenderAdapter.test.ts') || packages;
});

/** @param {string[]} tests */
function tryOut(...tests) {
  return spawnSync('vitest', ['run', ...tests], { cwd: root, stdio: 'inherit' }).status ?? 1;
}

/**
 * The stable Debian has one that is too old for extensions. The newest gets a whole system of its own (900 MB).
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
  // What it sees of this machine ends with it.
  const start = `mount --rbind /proc "$0/proc" && mount --bind /tmp "$0/tmp" && exec chroot "$0" blender "$@"`;
  writeFileSync(command, `#!/bin/sh\nexec unshare --mount sh -c '${start}' '${system}' "$@"\n`, { mode: 0o755 });
  return `'${command}'`;
}
