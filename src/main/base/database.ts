import { dirname } from 'node:path';
import { DatabaseSync, type SQLOutputValue, type StatementSync } from 'node:sqlite';
import { CodedError } from './codedError.ts';
import { type Disk, systemDisk } from './disk.ts';

/** An error that a store raises itself. Any other error in its database becomes "storage-failed". */
export class StoreError<Code extends string = string> extends CodedError<Code> {
  constructor(message: string, code: Code, cause?: unknown) {
    super(code, message + code, cause);
  }
}

export interface DatabaseGiven {
  path: string;
  /** Brings the schema up to date. */
  migrate: (database: Database) => void;
  fail: (code: 'storage-failed' | 'integrity-failed', cause?: unknown) => StoreError;
  /** Called with errors that come after the commit, when the change is already stored. */
  onLateFailure: (error: unknown) => void;
  disk?: Disk;
}

const busyTimeout = 5000;

/** Each is read back, since SQLite ignores a setting that it does not accept. */
const settings: readonly [name: string, value: string | number, reads: string | number][] = [
  ['foreign_keys', 'ON', 1],
  ['trusted_schema', 'OFF', 0],
  ['secure_delete', 'ON', 1],
  ['busy_timeout', busyTimeout, busyTimeout],
  ['synchronous', 'FULL', 2],
  ['journal_mode', 'WAL', 'wal'],
];

/** A SQLite file that only its owner can read. Every commit is flushed to the disk. */
export class Database {
  readonly #given: DatabaseGiven;
  readonly #disk: Disk;
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(given: DatabaseGiven) {
    this.#given = given;
    this.#disk = given.disk ?? systemDisk;
    const folder = dirname(given.path);
    try {
      this.#disk.createFolder(folder);
      this.#disk.setMode(folder, 0o700);
      this.#connection = new DatabaseSync(given.path, {
        allowExtension: false,
        enableDoubleQuotedStringLiterals: false,
        enableForeignKeyConstraints: true,
        timeout: busyTimeout,
      });
    } catch (error) {
      throw given.fail('storage-failed', error);
    }
    try {
      for (const [name, value, expected] of settings) {
        this.#connection.exec(`PRAGMA ${name} = ${value}`);
        if (this.pragma(name) !== expected) throw new Error(`${name} stayed ${this.pragma(name)}`);
      }
      given.migrate(this);
      if (!this.quickCheck()) throw given.fail('integrity-failed');
      this.#restrictFiles();
    } catch (error) {
      this.#connection.close();
      throw this.#named(error);
    }
  }

  pragma(name: string): SQLOutputValue | undefined {
    return Object.values(this.#connection.prepare(`PRAGMA ${name}`).get() ?? {})[0];
  }

  exec(sql: string): void {
    this.#connection.exec(sql);
  }

  /** Each text is compiled once. */
  prepare(sql: string): StatementSync {
    const known = this.#statements.get(sql);
    if (known) return known;
    const statement = this.#connection.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }

  /** Runs `step` in a transaction. */
  write<Result>(step: () => Result): Result {
    let result: Result;
    try {
      this.#connection.exec('BEGIN IMMEDIATE');
      result = step();
      this.#connection.exec('COMMIT');
    } catch (error) {
      this.#rollBack();
      throw this.#named(error);
    }
    this.#afterwards(() => this.#restrictFiles());
    return result;
  }

  quickCheck(): boolean {
    try {
      const rows = this.#connection.prepare('PRAGMA quick_check').all().map(Object.values);
      return rows.length === 1 && rows[0]?.length === 1 && rows[0][0] === 'ok';
    } catch {
      return false;
    }
  }

  /** Moves the write-ahead log into the main file and truncates it, so that no deleted text stays on the disk. */
  checkpoint(): void {
    this.#afterwards(() => {
      if (this.pragma('wal_checkpoint(TRUNCATE)') !== 0) throw new Error('The log is in use');
    });
  }

  close(): void {
    this.checkpoint();
    this.#statements.clear();
    try {
      this.#connection.close();
    } catch (error) {
      throw this.#named(error);
    } finally {
      this.#afterwards(() => this.#restrictFiles());
    }
  }

  #rollBack(): void {
    try {
      this.#connection.exec('ROLLBACK');
    } catch {}
  }

  #restrictFiles(): void {
    for (const ending of ['', '-wal', '-shm']) {
      const path = this.#given.path + ending;
      if (this.#disk.exists(path)) this.#disk.setMode(path, 0o600);
    }
  }

  #afterwards(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.#given.onLateFailure(error);
    }
  }

  #named(error: unknown): StoreError {
    return error instanceof StoreError ? error : this.#given.fail('storage-failed', error);
  }
}
