/**
 * `npm run desktops NAME [WORD…]`: tries the pet on a real desktop, with all checks or those with these words in the name.
 * `npm run desktops -- NAME --tests [FILE…]`: runs the tests of the whole application instead, on that desktop's Debian
 * and under its window manager.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { Machine } from './desktops/machine.mjs';
import { desktops } from './desktops/systems.mjs';
import { Hindrance, root, run, say, setUp } from './setup.mjs';

const testsFlag = '--tests';

await run(async () => {
  const [name = '', ...rest] = process.argv.slice(2);
  const desktop = desktops[name];
  if (!desktop) throw new Hindrance(`npm run desktops ${Object.keys(desktops).join('|')}`);
  if (process.getuid?.() !== 0) throw new Hindrance('Only root can start a desktop that has a system of its own.');
  setUp('desktop', 'desktops');
  const pictures = join(root, 'out/desktops', name);
  rmSync(pictures, { recursive: true, force: true });
  mkdirSync(pictures, { recursive: true });
  const machine = new Machine(desktop, join(pictures, 'desktop.log'));
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'].map(
    (signal) => new Promise((end) => process.once(signal, () => end(1))),
  );
  const isForTests = rest[0] === testsFlag;
  const tryOut = async () => {
    await machine.start();
    say(`${desktop.name} is there`);
    const line = isForTests ? wholeApplication(desktop, rest.slice(1)) : onDesktop(name, rest);
    return Promise.race([machine.run('inherit', ...line), machine.failure()]);
  };
  try {
    return await Promise.race([tryOut(), ...signals]);
  } finally {
    for (const made of ['out/seen', 'out/failed']) machine.fetch(made, pictures);
    await machine.end();
    say(`Pictures lie in ${pictures}`);
  }
});

/** @param {string} name @param {string[]} words */
function onDesktop(name, words) {
  const chosen = words.length ? ['-t', words.join(' ')] : [];
  return ['env', `VANTREL_DESKTOP=${name}`, 'vitest', 'run', '--config', 'test/desktops/vitest.config.ts', ...chosen];
}

/** @param {import('./desktops/systems.mjs').Desktop} desktop @param {string[]} files */
function wholeApplication({ windowManager = '' }, files) {
  const needs = `import('./scripts/setup.mjs').then((it) => it.run(async () => (it.setUp('desktop', 'virtualScreen', 'tests'), 0)))`;
  const tests = 'exec vitest run --config test/vitest.config.ts "$@"';
  if (!windowManager) say('Its window manager cannot run alone, so the tests have openbox');
  const manager = `VANTREL_WINDOW_MANAGER=${windowManager}`;
  return ['env', manager, 'sh', '-c', `node -e "${needs}" && ${tests}`, 'sh', ...files];
}
