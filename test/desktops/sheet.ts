import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import type { Pet } from '../harness/pet.ts';
import { until } from '../harness/until.ts';

/** Opens another program's window under the pet. The returned function counts how often that has printed a word. */
export async function spreadSheet(pet: Pet, ...files: string[]): Promise<(word: string) => number> {
  const program = join(import.meta.dirname, '../fakes/sheet.js');
  const child = spawn('setpriv', ['--pdeathsig', 'KILL', 'gjs', program, ...files], {
    env: pet.screen.environment,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void child.kill());
  let said = '';
  child.stdout.on('data', (text) => (said += text));
  const count = (word: string) => said.split('\n').filter((line) => line === word).length;
  await until('the sheet', () => count('ready') > 0);
  // Desktops animate a new window.
  await sleep(1000);
  return count;
}
