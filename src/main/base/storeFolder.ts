import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { type Disk, systemDisk } from './disk.ts';

const isKeyring = (name: string) => name.startsWith('keyring.');
/** A temporary file of an interrupted write, or a damaged keyring under its new name. */
const isLeftover = (name: string) => /^keyring\.(.*\.tmp|corrupt-.*)$/.test(name);

/** The files of one encrypted store: a database, the keyring that opens it, and leftovers of both. */
export class StoreFolder {
  readonly path: string;
  readonly databasePath: string;
  readonly keyringPath: string;
  readonly #database: string;
  readonly #disk: Disk;

  constructor(path: string, database: string, disk: Disk = systemDisk) {
    this.path = path;
    this.databasePath = join(path, database);
    this.keyringPath = join(path, 'keyring.json');
    this.#database = database;
    this.#disk = disk;
  }

  /** Whether there is anything to delete. True for a folder that cannot be read. */
  hasFiles(): boolean {
    return this.#holds(() => true);
  }

  /** Whether there is a database or a keyring, not only leftovers. */
  hasStore(): boolean {
    return this.#holds((name) => !isLeftover(name));
  }

  /** Size in bytes of all files that can be read. */
  measure(): number {
    let bytes = 0;
    try {
      for (const name of this.#files()) bytes += statSync(join(this.path, name), { throwIfNoEntry: false })?.size ?? 0;
    } catch {}
    return bytes;
  }

  /**
   * The keyring goes last, so that an interrupted deletion leaves no database without its key. `onLateFailure` is
   * called with errors that come when all is deleted.
   */
  deleteAll(onLateFailure: (error: unknown) => void): void {
    const names = this.#files().sort((a, b) => Number(isKeyring(a)) - Number(isKeyring(b)));
    if (names.length === 0) return;
    for (const name of names) this.#disk.remove(join(this.path, name));
    try {
      this.#disk.flushFolder(this.path);
    } catch (error) {
      onLateFailure(error);
    }
  }

  #holds(isMeant: (name: string) => boolean): boolean {
    try {
      return this.#files().some(isMeant);
    } catch {
      return true;
    }
  }

  /** Names of the store's own files. Others in the folder are ignored. */
  #files(): string[] {
    if (!this.#disk.exists(this.path)) return [];
    return readdirSync(this.path).filter((name) => this.#isOwn(name));
  }

  #isOwn(name: string): boolean {
    if (name.startsWith(this.#database)) {
      const ending = name.slice(this.#database.length);
      return ['', '-wal', '-shm'].includes(ending) || ending.startsWith('.migration-');
    }
    return /^keyring\.(json(\.bak)?(\.tmp)?|corrupt-\d+(-\d+)?\.json)$/.test(name);
  }
}
