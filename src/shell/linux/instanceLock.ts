import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';

/** What SQLite answers while another process writes. */
const busy = 5;
/** The owner of the lock answers this to a later launch, unless it is about to end. */
const here = 'here';

/**
 * Lets only one process at a time use a folder. The lock is an open transaction in a small database there, which ends
 * only with its process. Later launches call the owner at a socket. That lies in another folder, and `instance.address`
 * tells where: some file systems take no sockets, and the path of a socket must be short.
 */
export class InstanceLock {
  readonly #folder: string;
  readonly #addressFile: string;

  constructor(folder: string) {
    this.#folder = folder;
    this.#addressFile = join(folder, 'instance.address');
  }

  /** `onCall` runs at each later launch and returns whether this process stays. If not, the other waits for its end. */
  take(onCall: () => boolean): boolean {
    if (!this.#hold()) return false;
    try {
      this.#answerCalls(onCall);
    } catch (error) {
      console.error('Another launch cannot call this pet:', error);
    }
    return true;
  }

  /** Calls the owner. Resolves to false when it stays, or to true when it has ended and the lock is ours. */
  async outlive(): Promise<boolean> {
    const complaint = setTimeout(() => {
      console.error('Another pet has the same data and does not answer. This one waits for its end, or for Ctrl+C.');
    }, 5000);
    try {
      for (let pause = 10; !this.#hold(); pause = Math.min(pause * 2, 2000)) {
        if ((await this.#call().catch(() => '')) === here) return false;
        await sleep(pause);
      }
      return true;
    } finally {
      clearTimeout(complaint);
    }
  }

  #hold(): boolean {
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      const path = join(this.#folder, 'instance.lock');
      // Only for this user: anybody who can read the file could lock it.
      writeFileSync(path, '', { mode: 0o600, flag: 'a' });
      const database = new DatabaseSync(path, { timeout: 0 });
      // The journal would otherwise be a second file.
      database.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
      // The listener keeps the database from being garbage-collected, which would end the transaction.
      process.once('exit', () => database.close());
    } catch (error) {
      if ((error as { errcode?: number }).errcode === busy) return false;
      console.error('Nothing keeps a second pet from these data:', error);
    }
    return true;
  }

  #answerCalls(onCall: () => boolean): void {
    const folder = privateFolder();
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    const address = join(folder, 'calls');
    createServer((caller) => {
      caller.on('error', () => {});
      if (onCall()) caller.end(here);
    })
      .on('error', (error) => console.error('Another launch cannot call this pet:', error))
      .listen(address)
      .unref();
    writeFileSync(this.#addressFile, address, { mode: 0o600 });
  }

  async #call(): Promise<string> {
    return text(connect({ path: readFileSync(this.#addressFile, 'utf8') }));
  }
}

/** Creates a folder that only this user can enter. */
function privateFolder(): string {
  const create = (place: string) => mkdtempSync(join(place, 'vantrel-pal-'));
  try {
    // After `su` the variable may still name the folder of the former user.
    return create(process.env.XDG_RUNTIME_DIR || '/tmp');
  } catch {
    return create('/tmp');
  }
}
