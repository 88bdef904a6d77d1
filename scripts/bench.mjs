/** `npm run bench`: sets up what is missing and measures the pet. */
import { spawnSync } from 'node:child_process';
import { root, run, setUp } from './setup.mjs';

await run(async () => {
  setUp('desktop', 'virtualScreen', 'tests', 'bench');
  return spawnSync('node', ['bench/run.ts', ...process.argv.slice(2)], { cwd: root, stdio: 'inherit' }).status ?? 1;
});
