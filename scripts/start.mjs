/** `npm start`: sets up what is missing and shows the pet, also on a machine without a screen. */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { root, run, say, setUp } from './setup.mjs';

await run(async () => {
  const hasScreen = Boolean(process.env.DISPLAY);
  if (hasScreen) setUp('desktop');
  else setUp('desktop', 'virtualScreen');
  return hasScreen ? startPet(process.env) : startOnVirtualScreen();
});

/** @param {NodeJS.ProcessEnv} environment @returns {Promise<number>} */
function startPet(environment) {
  const pet = spawn('node', [join(root, 'out/main/index.js'), ...process.argv.slice(2)], {
    env: environment,
    stdio: 'inherit',
  });
  say('Here comes the pet. Ctrl+C sends it home.');
  // Whoever ends us ends it, and it takes its time to put everything away.
  for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
    process.on(signal, () => pet.kill(signal));
  }
  return new Promise((resolve, reject) => pet.on('error', reject).on('close', (code) => resolve(code ?? 1)));
}

async function startOnVirtualScreen() {
  const { startVirtualScreen } = await import('./virtualScreen.mjs');
  const screen = await startVirtualScreen({ folder: join(root, 'out/screen') });
  const picture = join(root, 'out/screen.png');
  say(`This machine has no screen, so the pet gets a virtual one. What it shows: ${picture}`);
  screen.keepPicture(picture);
  try {
    return await startPet({ ...process.env, ...screen.environment });
  } finally {
    await screen.close();
  }
}
