import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';

/** What SQLite answers while another process writes. */
const busy = 5;
/** What the owner answers when it stays. */
const here = 'here';

/**
 * Lets one process at a time have this folder. The lock is a transaction in a small database there, which nothing ends
 * but the end of its process. Later launches call the owner at a socket. That lies elsewhere, and a file tells where:
 * some disks take no sockets, and a socket's path must be short.
 */
export class InstanceLock {
  readonly #folder: string;
  readonly #addressFile: string;

  constructor(folder: string) {
    this.#folder = folder;
    this.#addressFile = join(folder, 'instance.address');
  }

  /** `onCall` runs at each later launch and answers whether the owner stays. If not, the caller waits for its end. */
  take(onCall: () => boolean): boolean {
    if (!this.#hold()) return false;
    try {
      this.#answerCalls(onCall);
    } catch (error) {
      console.error('Another launch cannot call this pet:', error);
    }
    return true;
  }

  /** Calls the owner and waits: for true when it has ended, or false when it stays. */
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
      // Whoever may read a file can lock it.
      writeFileSync(path, '', { mode: 0o600, flag: 'a' });
      const database = new DatabaseSync(path, { timeout: 0 });
      // Without a journal in memory there would be one on the disk.
      database.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
      // Forgotten before, it would end the transaction.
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

/** Only its owner can enter it. */
function privateFolder(): string {
  const create = (place: string) => mkdtempSync(join(place, 'vantrel-pal-'));
  try {
    // Whoever has become another user may still have the folder of the former one.
    return create(process.env.XDG_RUNTIME_DIR || '/tmp');
  } catch {
    return create('/tmp');
  }
}
