import { dirname } from 'node:path';
import { DatabaseSync, type SQLOutputValue, type StatementSync } from 'node:sqlite';
import { CodedError } from './codedError.ts';
import { type Disk, systemDisk } from './disk.ts';

/** What a store reports itself. Anything else that goes wrong in its database is "storage-failed". */
export class StoreError<Code extends string = string> extends CodedError<Code> {
  constructor(message: string, code: Code, cause?: unknown) {
    super(code, message + code, cause);
  }
}

export interface DatabaseOptions {
  path: string;
  /** Brings the schema up to date. */
  migrate: (database: Database) => void;
  fail: (code: 'storage-failed' | 'integrity-failed', cause?: unknown) => StoreError;
  /** Takes what goes wrong after a change has been stored. */
  onLateFailure: (error: unknown) => void;
  disk?: Disk;
}

const busyTimeout = 5000;

/** Every setting is read back: one that the engine did not take would go unnoticed. */
const settings: readonly [name: string, value: string | number, reads: string | number][] = [
  ['foreign_keys', 'ON', 1],
  ['trusted_schema', 'OFF', 0],
  ['secure_delete', 'ON', 1],
  ['busy_timeout', busyTimeout, busyTimeout],
  ['synchronous', 'FULL', 2],
  ['journal_mode', 'WAL', 'wal'],
];

/** A private SQLite file: only its owner reads it, and what was committed is on the disk. */
export class Database {
  readonly #options: DatabaseOptions;
  readonly #disk: Disk;
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  constructor(options: DatabaseOptions) {
    this.#options = options;
    this.#disk = options.disk ?? systemDisk;
    const folder = dirname(options.path);
    try {
      this.#disk.createFolder(folder);
      this.#disk.setMode(folder, 0o700);
      this.#connection = new DatabaseSync(options.path, {
        allowExtension: false,
        enableDoubleQuotedStringLiterals: false,
        enableForeignKeyConstraints: true,
        timeout: busyTimeout,
      });
    } catch (error) {
      throw options.fail('storage-failed', error);
    }
    try {
      for (const [name, value, expected] of settings) {
        this.#connection.exec(`PRAGMA ${name} = ${value}`);
        if (this.pragma(name) !== expected) throw new Error(`${name} stayed ${this.pragma(name)}`);
      }
      options.migrate(this);
      if (!this.quickCheck()) throw options.fail('integrity-failed');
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

  /** Prepared once for each text. */
  prepare(sql: string): StatementSync {
    const known = this.#statements.get(sql);
    if (known) return known;
    const statement = this.#connection.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }

  /** All of it or nothing. */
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

  /** Moves the log into the main file and empties it, so that nothing deleted stays behind. */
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
      const path = this.#options.path + ending;
      if (this.#disk.exists(path)) this.#disk.setMode(path, 0o600);
    }
  }

  #afterwards(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.#options.onLateFailure(error);
    }
  }

  #named(error: unknown): StoreError {
    return error instanceof StoreError ? error : this.#options.fail('storage-failed', error);
  }
}
