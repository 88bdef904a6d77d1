/*
 * Runs real programs through `OutsideTools`, mostly `/bin/sh` scripts, and checks how they end:
 * with their stdout, or with an error that carries a reason or a code. Each test gets a new folder
 * and a new instance, which is closed afterwards so that no tool outlasts its test. Scripts that
 * run beside the test report through files in that folder, which the test polls. The last test
 * only passes data through `userEnvironment`.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { OutsideTools } from './outsideTools.ts';
import { temporaryFolder } from './temporaryFolder.fixture.ts';
import { userEnvironment } from './userEnvironment.ts';

let folder: string;
let tools: OutsideTools;
beforeEach(() => {
  folder = temporaryFolder();
  tools = new OutsideTools({ environment: process.env });
});
afterEach(() => {
  tools.close();
});

const limits = { timeLimitMs: 60_000, outputLimitBytes: 1000 };
/**
 * `options` comes last, so a test can replace a limit as well as add a folder or a signal.
 */
const shell = (script: string, options = {}) => tools.run('/bin/sh', ['-c', script], { ...limits, ...options });
const isAlive = (pid: number) => {
  try {
    // Signal 0 is not delivered; it only asks whether the process exists, and `kill` throws when
    // it does not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('a good end answers what the tool said; every other end is told apart', async () => {
  expect(await shell('printf %s "$GREETING from $PWD"', { environment: { GREETING: 'Hi' }, folder: '/' })).toBe(
    'Hi from /',
  );
  expect(await tools.run('/bin/echo', ['$HOME "a b" ; x'], limits)).toBe('$HOME "a b" ; x\n');
  await expect(shell('echo out; echo err >&2; exit 3')).rejects.toMatchObject({
    reason: 'failed',
    output: 'out\n',
    complaints: 'err\n',
  });
  await expect(tools.run(join(folder, 'missing'), [], limits)).rejects.toMatchObject({ code: 'ENOENT' });
  // A line has 5 bytes, so the limit of 1000 is passed with the 201st.
  await expect(shell('while :; do echo more; done')).rejects.toMatchObject({ reason: 'too much output' });
  await expect(shell('sleep 60', { timeLimitMs: 100 })).rejects.toMatchObject({ reason: 'too slow' });
  await expect(shell('sleep 60', { signal: AbortSignal.timeout(100) })).rejects.toMatchObject({ reason: 'cancelled' });
});

test('closing ends a stubborn tool together with what it has started, and nothing new begins', async () => {
  // Both shells ignore SIGTERM, so only the SIGKILL that follows can end them, and it reaches the
  // inner one only through the process group.
  const stubborn = shell(`trap '' TERM; (trap '' TERM; sleep 60) & echo $! > ${folder}/child; wait; sleep 60`);
  // Until the shell has written the pid, reading throws or gives 0 for an empty file; both make
  // `waitFor` try again.
  const child = await vi.waitFor(() => Number(readFileSync(join(folder, 'child'), 'utf8')) || Promise.reject(), 20_000);
  expect(tools.groups.size).toBe(1);
  tools.close();
  await expect(stubborn).rejects.toMatchObject({ reason: 'cancelled' });
  await vi.waitFor(() => expect(isAlive(child)).toBe(false), 20_000);
  await expect(shell('echo more')).rejects.toMatchObject({ reason: 'cancelled' });
  expect(tools.groups.size).toBe(0);
});

test('what is launched outlives us, and only a program that does not start is a failure', async () => {
  // The pause keeps the script running while `close` is called.
  await tools.launch('/bin/sh', ['-c', `sleep 0.2; echo done > ${folder}/launched`]);
  tools.close();
  await vi.waitFor(() => expect(readFileSync(join(folder, 'launched'), 'utf8')).toBe('done\n'), 20_000);
  await expect(tools.launch(join(folder, 'missing'), [])).rejects.toMatchObject({ code: 'ENOENT' });
});

test('programs of the user know nothing of the pet, nor of how it was started', () => {
  // The folders that npm puts in front go, but the user's own `/other/node_modules/.bin` must
  // stay.
  const bins = '/home/me/pal/node_modules/.bin:/home/me/node_modules/.bin:/home/node_modules/.bin:/node_modules/.bin';
  const mine = { HOME: '/home/me', PATH: '/home/me/bin:/other/node_modules/.bin:/usr/bin', EDITOR: 'vi' };
  const started = {
    ...mine,
    PATH: `${bins}:/usr/lib/npm/node-gyp-bin:${mine.PATH}`,
    VANTREL_USER_DATA_DIR: '/data',
    NODE_OPTIONS: '--inspect',
    RUN_AS_SCRIPT: '1',
    npm_package_json: '/home/me/pal/package.json',
    npm_config_cache: '/cache',
    INIT_CWD: '/home/me/pal',
  };
  expect(userEnvironment(started, ['RUN_AS_SCRIPT'])).toEqual(mine);
  expect(userEnvironment({ ...mine, NODE: 'mine' })).toEqual({ ...mine, NODE: 'mine' });
});
