/**
 * `npm start`: sets up what is missing and shows the pet, also on a machine without a screen.
 * `npm run dev`: the same, with pages that follow every change of their sources.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { isLinux, petProgram, root, run, say, setUp } from './setup.mjs';

const pagesFlag = '--live-pages';
const petArguments = process.argv.slice(2).filter((argument) => argument !== pagesFlag);

await run(async () => {
  const hasScreen = Boolean(process.env.DISPLAY) || !isLinux;
  if (hasScreen) setUp('desktop');
  else setUp('desktop', 'virtualScreen');
  const show = () => (hasScreen ? startPet(process.env) : startOnVirtualScreen());
  return process.argv.includes(pagesFlag) ? withLivePages(show) : show();
});

/** @param {() => Promise<number>} show @returns {Promise<number>} */
async function withLivePages(show) {
  const server = spawn('node', [join(root, 'node_modules/vite/bin/vite.js'), '--host', '127.0.0.1'], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  try {
    process.env.VANTREL_RENDERER_URL = await new Promise((resolve, reject) => {
      let output = '';
      server.stdout.setEncoding('utf8').on('data', (text) => {
        output += text;
        const [address] = output.match(/http:\/\/127\.0\.0\.1:\d+\//) ?? [];
        if (address) resolve(address);
      });
      server.on('error', reject).on('close', () => reject(new Error(`The pages are not served.\n${output}`)));
    });
    return await show();
  } finally {
    server.kill();
  }
}

/** @param {NodeJS.ProcessEnv} environment @returns {Promise<number>} */
function startPet(environment) {
  if (!isLinux) {
    say('Here the pet runs on Electron, which is fetched the first time.');
    say('This was written from documentation: nobody has seen it on macOS or Windows. "npm run trial" looks with you.');
  }
  const pet = spawn('node', [...petProgram, ...petArguments], { env: environment, stdio: 'inherit' });
  say('Calling the pet. Ctrl+C sends it home.');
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
    const VANTREL_USER_DATA_DIR = process.env.VANTREL_USER_DATA_DIR || screen.userData;
    return await startPet({ ...process.env, ...screen.environment, VANTREL_USER_DATA_DIR });
  } finally {
    await screen.close();
  }
}
