/*
 * Tests `InstanceLock` with real processes, since the lock is about what happens between
 * processes. Each child runs the script `launch` and talks to the test over the IPC channel: it
 * gets a folder and answers `first` when it took the lock, `guest` when the owner stays, or `heir`
 * when it got the lock after the owner's end. One test lets four children race for the same
 * folder, the other kills the owners one after the other.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../main/base/temporaryFolder.fixture.ts';

/** A process that tries to take the lock of each folder it is sent, and answers how that ended. */
const launch = `
  const { InstanceLock } = await import(${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'instanceLock.ts')))});
  process.setMaxListeners(0);
  process.on('message', async ({ folder, stays }) => {
    const lock = new InstanceLock(folder);
    const isFirst = lock.take(() => stays || !process.send('called'));
    process.send(isFirst ? 'first' : (await lock.outlive()) ? 'heir' : 'guest');
  });
  process.send('ready');
`;

async function startProcess(environment: NodeJS.ProcessEnv = {}): Promise<ChildProcess> {
  const child = spawn(process.execPath, ['--input-type=module', '-e', launch], {
    env: { ...process.env, ...environment },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  // Once disconnected it exits by itself, and removes its socket.
  onTestFinished(() => void (child.connected && child.disconnect()));
  // This first message is `ready`. It has to be consumed here, or `ask` would take it for an
  // answer.
  await once(child, 'message');
  return child;
}

async function ask(child: ChildProcess, folder: string, stays = true): Promise<string> {
  // Listens before it sends. It takes whatever message comes next, so a child must have only one
  // question open at a time.
  const answer = once(child, 'message');
  child.send({ folder, stays });
  return (await answer)[0];
}

test('of several that start at the same moment one wins and hears the others', async () => {
  // The children differ in where they put their sockets. They must find each other all the same,
  // through the address file in the shared folder.
  const places = [{}, {}, { XDG_RUNTIME_DIR: '' }, { XDG_RUNTIME_DIR: '/nowhere' }];
  const children = await Promise.all(places.map(startProcess));
  // The name has 180 characters, while Linux allows about 108 for the path of a socket.
  const long = join(temporaryFolder(), 'a-folder-whose-path-is-longer-than-that-of-any-socket-may-be'.repeat(3));
  for (let round = 0; round < 200; round++) {
    const folder = join(long, `${round}`);
    const answers = await Promise.all(children.map((child) => ask(child, folder)));
    // Which child wins is open, so the answers are sorted before the comparison.
    expect(answers.sort()).toEqual(['first', 'guest', 'guest', 'guest']);
  }
});

test('whoever waits for the end of the first takes its place, one after the other', async () => {
  const folder = temporaryFolder();
  // An address left over from an earlier owner, where nobody listens. The new owner has to
  // overwrite it.
  writeFileSync(join(folder, 'instance.address'), '/nowhere');
  // A killed process leaves its socket behind, so it gets a folder that is removed.
  const runtime = { XDG_RUNTIME_DIR: temporaryFolder() };
  const [first, ...others] = await Promise.all([runtime, runtime, runtime].map(startProcess));
  expect(await ask(first!, folder, false)).toBe('first');
  const ends: Promise<{ answer: string; other: ChildProcess }>[] = [];
  for (const other of others) {
    // The owner says `called` when a launch reaches it. Waiting for that makes sure that both
    // others are already waiting when the owner is killed.
    const called = once(first!, 'message');
    ends.push(ask(other, folder).then((answer) => ({ answer, other })));
    await called;
  }
  first?.kill('SIGKILL');
  // The first heir is killed as well, which frees the lock for the last one. An heir opens no
  // socket, so the last one gets there by trying the lock again.
  (await Promise.race(ends)).other.kill('SIGKILL');
  expect((await Promise.all(ends)).map(({ answer }) => answer)).toEqual(['heir', 'heir']);
});
