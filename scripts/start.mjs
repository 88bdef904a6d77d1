/**
 * `npm start`: sets up what is missing and shows the pet, also on a machine without a screen.
 * `npm run dev`: the same, with pages that follow every change of their sources.
 */
import { execFileSync, spawn } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { isLinux, petProgram, root, run, say, setUp } from './setup.mjs';

const starters = startedBy();
const pagesFlag = '--live-pages';
const petArguments = process.argv.slice(2).filter((argument) => argument !== pagesFlag);

// The terminal may be closed long before the pet ends. Without a listener, a line to it would then end this process.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

await run(async () => {
  const hasScreen = Boolean(process.env.DISPLAY) || !isLinux;
  if (hasScreen) setUp('desktop');
  else setUp('desktop', 'virtualScreen');
  if (hasNpmEnded()) return 1;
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
  // Signals go on to the pet, which needs some time to end.
  for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
    process.on(signal, () => pet.kill(signal));
  }
  endWithNpm(pet);
  return new Promise((resolve, reject) => pet.on('error', reject).on('close', (code) => resolve(code ?? 1)));
}

/** @param {import('node:child_process').ChildProcess} pet */
function endWithNpm(pet) {
  const watch = setInterval(() => {
    if (!hasNpmEnded()) return;
    clearInterval(watch);
    pet.kill();
  }, 1000);
  watch.unref();
}

/** Whether somebody has ended the npm that started this process, which a signal to npm does not reach. */
function hasNpmEnded() {
  return process.env.npm_lifecycle_event !== undefined && startedBy() !== starters;
}

/** The ids of npm and, where there is one, of the shell between npm and this process. */
function startedBy() {
  const { ppid } = process;
  try {
    const isShell = readFileSync(`/proc/${ppid}/cmdline`, 'utf8').includes('start.mjs');
    return `${ppid} ${isShell && readFileSync(`/proc/${ppid}/status`, 'utf8').match(/PPid:\s+(\d+)/)?.[1]}`;
  } catch {
    return '';
  }
}

async function startOnVirtualScreen() {
  const { startVirtualScreen } = await import('./virtualScreen.mjs');
  const folder = screenFolder();
  const screen = await startVirtualScreen({ folder });
  const picture = join(folder, 'screen.png');
  say(`This machine has no screen, so the pet gets a virtual one. What it shows: ${picture}`);
  screen.keepPicture(picture);
  try {
    const VANTREL_USER_DATA_DIR = process.env.VANTREL_USER_DATA_DIR || screen.userData;
    return await startPet({ ...process.env, ...screen.environment, VANTREL_USER_DATA_DIR });
  } finally {
    await screen.close();
  }
}

/**
 * Folder for home and user data of a pet on a virtual screen. It cannot use the usual user data, which are encrypted
 * with the keyring of the real desktop.
 */
function screenFolder() {
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local/share');
  const folder = join(data, 'vantrel-pal-without-screen');
  // Their place up to version 0.5.0.
  const former = join(root, 'out/screen');
  if (existsSync(former) && !existsSync(folder)) {
    mkdirSync(dirname(folder), { recursive: true, mode: 0o700 });
    execFileSync('mv', [former, folder]);
  }
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  return folder;
}
