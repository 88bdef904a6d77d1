/** `npm run trial`: tries the pet on the desktop of this machine, with data of its own, and prints a report. */
import { spawnSync } from 'node:child_process';
import { root, run, setUp } from './setup.mjs';

await run(async () => {
  setUp('desktop', 'virtualScreen');
  return spawnSync('node', ['test/trial/run.ts'], { cwd: root, stdio: 'inherit' }).status ?? 1;
});
