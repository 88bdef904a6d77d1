/**
 * Tries the pet on the desktop of this machine, for desktops that no test can start. What a program cannot see, it asks
 * the person in front of the screen.
 */

import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { platform, release, tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { build } from 'esbuild';
import { pluginProgram } from '../../scripts/pluginProgram.ts';
import { isLinux, root } from '../../scripts/setup.mjs';
import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { ReminderListPage, ReminderResult } from '../../src/shared/reminders.ts';
import { filesWith } from '../harness/filesWith.ts';
import { until } from '../harness/until.ts';
import { TriedPet } from './triedPet.ts';

const folder = mkdtempSync(join(tmpdir(), 'vantrel-trial-'));
const userData = join(folder, 'user-data');
const desktop = join(folder, 'desktop');
const pictures = join(root, 'out/trial');
for (const each of [desktop, pictures]) mkdirSync(each, { recursive: true });
const toDrop = join(desktop, 'drop me.txt');
writeFileSync(toDrop, 'A file of the trial.\n');

const screen = isLinux && !process.env.DISPLAY ? await startVirtualScreen() : undefined;
const pet = new TriedPet(
  {
    ...process.env,
    ...screen?.environment,
    // Also when this release fetches its plugins.
    VANTREL_E2E_BUNDLED_FIRST_PARTY_PLUGINS: '1',
    VANTREL_USER_DATA_DIR: userData,
    VANTREL_E2E_DESKTOP_DIR: desktop,
  },
  process.platform === 'win32' ? `\\\\.\\pipe\\vantrel-trial-${process.pid}` : join(folder, 'driver'),
);

const secret = 'Zwetschgenmus';

/** Run in this order: each needs the state that the last one leaves. */
const trials: Record<string, () => Promise<unknown>> = {
  'The pet comes': () => pet.start(),

  'It is drawn, and its page can read its pictures': async () => {
    const drawn = `(() => {
      const picture = document.querySelector('.pet-art');
      if (!picture?.complete || !picture.naturalWidth) return 0;
      const canvas = document.createElement('canvas');
      const context = canvas.getContext('2d');
      context.drawImage(picture, 0, 0, 100, 100);
      return context.getImageData(0, 0, 100, 100).data.filter((byte, index) => index % 4 === 3 && byte > 200).length;
    })()`;
    await until('its picture', async () => (await pet.evaluate<number>('pet', drawn)) > 1000);
    await savePicture('pet');
  },

  'Its window goes where it is put, and keeps its size': async () => {
    const { width } = (await pet.window('pet')).bounds;
    for (let step = 1; step <= 20; step++) await pet.evaluate('pet', `api.moveWindow(${200 + step}, ${150 + step})`);
    // Only x is fixed: the window grows upwards when the pet says something.
    let seen: unknown;
    await until('the window', async () => {
      const { bounds } = await pet.window('pet');
      const page = await pet.evaluate<number[]>('pet', '[screenX, screenY, innerWidth, innerHeight]');
      seen = { page, bounds };
      return page.join() === [220, bounds.y, width, bounds.height].join();
    }).catch(() => {
      throw new Error(`It was put to 220 with a width of ${width}, and there is ${JSON.stringify(seen)}`);
    });
  },

  'Every other window opens': async () => {
    await pet.open('settings', 'traySettings');
    await pet.open('chat', 'trayConversation');
    for (const role of ['settings', 'chat']) {
      await until(`something in ${role}`, () => pet.evaluate(role, 'document.body.innerText.length > 50'));
      await savePicture(role);
    }
  },

  'A secret comes back after a restart, and cannot be read on the disk': async () => {
    const date = new Date(Date.now() + 7 * 24 * 3_600_000).toISOString().slice(0, 10);
    const draft = { text: secret, recurrence: 'once', date, time: '08:00', locale: 'en' };
    const created = await pet.evaluate<ReminderResult<object>>(
      'settings',
      `api.createReminder(${JSON.stringify(draft)})`,
    );
    if (!created.ok) throw new Error(`It was not stored: ${JSON.stringify(created)}`);
    await quit();
    const open = filesWith(secret, userData);
    if (open.length) throw new Error(`It can be read in ${open.join(', ')}`);
    await pet.start();
    await pet.open('settings', 'traySettings');
    const list = await pet.evaluate<ReminderResult<{ page: ReminderListPage }>>('settings', 'api.listReminders({})');
    if (!JSON.stringify(list).includes(secret)) throw new Error(`It is gone: ${JSON.stringify(list)}`);
  },

  'Its program runs scripts, opens databases and shuts plugins in': async () => {
    const outdir = join(folder, 'scripts');
    const entryPoints = ['inScriptMode', 'shutIn'].map((name) => join(import.meta.dirname, `${name}.ts`));
    const outExtension = { '.js': '.mjs' };
    await build({
      entryPoints,
      outdir,
      outExtension,
      bundle: true,
      platform: 'node',
      format: 'esm',
      logLevel: 'error',
    });
    await build({ ...pluginProgram, outfile: join(outdir, 'plugin-host-v1.mjs'), logLevel: 'error' });
    const program = isLinux ? process.execPath : createRequire(import.meta.url)('electron');
    const env = { ...process.env, ELECTRON_RUN_AS_NODE: '1' };
    const said = execFileSync(program, [join(outdir, 'inScriptMode.mjs')], { env, encoding: 'utf8', timeout: 30_000 });
    if (!said.includes('in order')) throw new Error(`It said "${said}"`);
  },
};

const questions = [
  'Is there nothing around the pet: no frame, no shadow, no box?',
  'Does it stay above other windows, also above one in full screen?',
  'End that full screen, hide the pet and show it again. Is it above other windows still?',
  'When you click right beside it, does the click reach what lies there?',
  'Can you drag it to an edge of the screen, and does it stay there?',
  `Drag ${toDrop} onto the pet. Does it say that it has put the file away?`,
  'Does its icon beside the clock open a menu (Windows: with the right button)?',
  'Right-click the pet. Is all of its menu in front of it?',
  'Reload it with that menu. Can you still drag it?',
  'If you can type Chinese or Japanese: do so in the field below the pet. Do you see the words to choose from?',
  'Can you copy and paste with keys in its settings?',
  'Does Ctrl+Alt+L (macOS: Cmd+Alt+L) cover every screen, and uncover it again?',
  'Ask the pet: "remind me in 2 minutes to stretch". Does the system tell you when it is time?',
  'Did nothing of it blink, jump or show up among the running programs?',
];

async function savePicture(role: string): Promise<void> {
  writeFileSync(join(pictures, `${role}.png`), await pet.picture(role));
}

async function quit(options?: { byKey: boolean }): Promise<void> {
  const code = await pet.quit(options);
  if (code !== 0) throw new Error(`It ended with ${code}`);
}

const report: string[] = [];
let failed = 0;
function note(mark: '✓' | '✗' | '?', text: string): void {
  if (mark === '✗') failed++;
  report.push(`${mark} ${text}`);
  console.log(report.at(-1));
}

async function attempt(name: string, trial: () => Promise<unknown>): Promise<void> {
  await trial().then(
    () => note('✓', name),
    (error) => note('✗', `${name}: ${error instanceof Error ? error.message : error}`),
  );
}

async function askThePerson(): Promise<void> {
  const terminal = createInterface(process.stdin, process.stdout);
  console.log('\nNow it is your turn. Answer y, or say in a few words what you see. Enter leaves a question out.\n');
  for (const question of questions) {
    const answer = (await terminal.question(`${question} `)).trim();
    const isYes = /^y(es)?$/i.test(answer);
    note(isYes ? '✓' : answer ? '✗' : '?', isYes || !answer ? question : `${question} ${answer}`);
  }
  terminal.close();
}

try {
  for (const [name, trial] of Object.entries(trials)) await attempt(name, trial);
  if (process.stdin.isTTY && !screen) await askThePerson();
  else note('?', `${questions.length} questions that only a person can answer`);
  // Windows knows no signals: there Node would kill it.
  const byKey = process.platform !== 'win32';
  await attempt(`It goes home in order${byKey ? ', at Ctrl+C' : ''}`, () => quit({ byKey }));
} finally {
  pet.kill();
  await screen?.close();
}
console.log(`
--- Please add this to an issue ---
${platform()} ${release()} ${process.arch}, Node ${process.version}
${report.join('\n')}
What it said:
${pet.said.trim().slice(-3000) || 'nothing'}
---
Pictures of its windows lie in ${pictures}.`);
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
process.exitCode = failed ? 1 : 0;
