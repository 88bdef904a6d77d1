/*
 * Judges how evenly the pet window moves while its page asks for a new position 60 times a second.
 * One figure takes the intervals between the moves that the X server reports, the other the event
 * loop delay of the main process during the same walk.
 */
import { execFile, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import type { Figure } from '../figure.ts';
import { percentile } from '../repeat.ts';
import type { Subject } from '../subject.ts';
import { watchMain } from '../watchMain.ts';

const run = promisify(execFile);
const moves = 600;

/** Lets the page move its window 60 times a second. Returns the times at which the X server reported a move. */
async function wander({ pet, screen }: Subject): Promise<number[]> {
  const search = ['search', '--onlyvisible', '--name', '^Vantrel Pal$'];
  const { stdout } = await run('xdotool', search, { env: screen.environment });
  // Writing to a pipe, xev would collect its output in blocks and many moves would seem to arrive
  // at once. With stdbuf each line comes through as soon as it is complete.
  const watcher = spawn('stdbuf', ['-oL', 'xev', '-id', stdout.trim(), '-event', 'structure'], {
    env: screen.environment,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const seen: number[] = [];
  createInterface(watcher.stdout).on('line', (line) => {
    if (line.startsWith('ConfigureNotify')) seen.push(performance.now());
  });
  const page = await pet.window('pet');
  // The promise resolves after the last of the 600 moves, about ten seconds later. The two
  // remainders change with each step, so no request repeats the position before it.
  await page.evaluate(`new Promise((done) => {
    let move = 0;
    const timer = setInterval(() => {
      api.moveWindow(300 + (move % 200), 200 + (move % 150));
      if (++move < ${moves}) return;
      clearInterval(timer);
      done();
    }, 1000 / 60);
  })`);
  watcher.kill();
  return seen;
}

export const windowMoves: Figure = {
  name: 'Moving, 95th interval',
  unit: 'ms',
  goal: { value: 18 },
  async measure(subject) {
    const seen = await wander(subject);
    // The slice is shifted by one, so each time meets the one before it: 0, 17 and 33 give 17 and
    // 16.
    return percentile(
      seen.slice(1).map((time, index) => time - seen[index]!),
      0.95,
    );
  },
};

/** Event loop delay of the main process meanwhile. */
export const eventLoopDelay: Figure = {
  name: 'Moving, main busy',
  unit: 'ms',
  goal: { value: 5 },
  measure: async (subject) => (await watchMain(subject, () => wander(subject))).eventLoopDelay,
};
