/** `npm run applications`: tries what `npm run links` has packed in the programs that it is made for. */
import { spawnSync } from 'node:child_process';
import { root, run, setUp } from './setup.mjs';

await run(async () => {
  setUp('links');
  return (
    spawnSync('vitest', ['run', '--config', 'links/vitest.config.ts'], { cwd: root, stdio: 'inherit' }).status ?? 1
  );
});
