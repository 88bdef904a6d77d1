import { readFileSync, statSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import { type Disk, systemDisk } from './disk.ts';
import { type PrivateFileOptions, putAside, writePrivateFile } from './privateFile.ts';

export type StateFileTrouble = 'unreadable' | 'backup unreadable' | 'not put aside' | 'not written' | 'not flushed';

export interface StateFileGiven<Content> extends Pick<PrivateFileOptions, 'folder'> {
  path: string;
  /** Reads a text of this or an earlier version. Throws for an invalid one, also before such a text is written. */
  parse: (text: string) => Content;
  /** By default indented JSON. */
  format?: (content: object) => string;
  /** A longer file counts as damaged. */
  maxBytes?: number;
  /** Uses the backup also when the file is missing. By default that means a fresh start. */
  outlivesDeletion?: boolean;
  /** Keeps a damaged file under another name (default) instead of overwriting it. */
  keepsDamaged?: boolean;
  /** Path of the temporary file of one write, which must be free. */
  temporary?: () => string;
  /** Called with every error. What it throws reaches the caller, instead of a recovery or of the write's own error. */
  report: (trouble: StateFileTrouble, error: unknown) => void;
  clock: Pick<Clock, 'now'>;
  disk?: Disk;
}

/** The file, or its backup. */
interface StoredVersion<Content> {
  isBackup: boolean;
  read(): Content;
}

/**
 * A file that holds the state of one feature, and the version before it under the same name with ".bak" added. Whatever
 * happens on the way, one of them can be read, and nothing unreadable takes the place of something good.
 */
export class StateFile<Content> {
  readonly #given: StateFileGiven<Content>;
  readonly #disk: Disk;
  readonly #backupPath: string;
  /** The file at the path is damaged and must not become the backup. */
  #isDamaged = false;
  #mustBeKept = false;

  constructor(given: StateFileGiven<Content>) {
    this.#given = given;
    this.#disk = given.disk ?? systemDisk;
    this.#backupPath = `${given.path}.bak`;
  }

  exists(): boolean {
    const { path, outlivesDeletion = false } = this.#given;
    return this.#disk.exists(path) || (outlivesDeletion && this.#disk.exists(this.#backupPath));
  }

  /** Returns the content of the file or its backup. When neither is readable, the file is renamed. */
  load(): { content: Content; isBackup: boolean } | undefined {
    for (const { isBackup, read } of this.versions()) {
      try {
        return { content: read(), isBackup };
      } catch (error) {
        this.#given.report(isBackup ? 'backup unreadable' : 'unreadable', error);
      }
    }
    if (this.#isDamaged) this.#putAside('move');
    return undefined;
  }

  /**
   * Yields the file, then its backup, for a caller who must decrypt them to know whether they are good. Asking for the
   * second one marks the first as damaged.
   */
  *versions(): Generator<StoredVersion<Content>> {
    const { path, keepsDamaged = true } = this.#given;
    this.#isDamaged = false;
    if (!this.exists()) return;
    if (this.#disk.exists(path)) {
      yield { isBackup: false, read: () => this.#read(path) };
      this.#isDamaged = true;
      this.#mustBeKept = keepsDamaged;
    }
    if (this.#disk.exists(this.#backupPath)) yield { isBackup: true, read: () => this.#read(this.#backupPath) };
  }

  /** `forgets`: the backup gets the new content too, so that nothing of the old one stays on the disk. */
  save(content: object, { forgets = false } = {}): void {
    const { path, parse, format = (value) => JSON.stringify(value, null, 2), report } = this.#given;
    const text = format(content);
    parse(text);
    try {
      if (this.#isDamaged && this.#mustBeKept) this.#putAside('copy');
      // The backup comes first: after a crash in between it would still have the old content.
      if (forgets) this.#write(this.#backupPath, text);
      this.#write(path, text, !forgets && !this.#isDamaged);
    } catch (error) {
      report('not written', error);
      throw error;
    }
    this.#isDamaged = false;
  }

  #read(path: string): Content {
    const { parse, maxBytes = Number.POSITIVE_INFINITY } = this.#given;
    const file = statSync(path);
    if (!file.isFile() || file.size > maxBytes) throw new Error('Not a file of ours');
    return parse(readFileSync(path, 'utf8'));
  }

  #write(path: string, text: string, backup = false): void {
    const { folder, temporary, report } = this.#given;
    const onLateFailure = (error: unknown) => report('not flushed', error);
    writePrivateFile(path, text, { backup, folder, temporary: temporary?.(), onLateFailure, disk: this.#disk });
  }

  /** A copy leaves the file in place until it is overwritten: without a file the next start would ignore the backup. */
  #putAside(way: 'move' | 'copy'): void {
    const { path, clock, report } = this.#given;
    try {
      putAside(path, { now: () => clock.now(), keep: way === 'copy', disk: this.#disk });
      this.#mustBeKept = false;
      this.#isDamaged = way === 'copy';
    } catch (error) {
      report('not put aside', error);
    }
  }
}

/** `revision` counts the changes. */
export interface Stamp {
  revision: number;
  updatedAt: string;
}

/** The state of one feature. A change is saved before `current` shows it, and dropped when it cannot be saved. */
export class StateStore<State extends Stamp> {
  readonly #file: Pick<StateFile<unknown>, 'save'>;
  readonly #clock: Pick<Clock, 'now'>;
  readonly #mustForget: (before: State, after: State) => boolean;
  #current: State;

  constructor(given: {
    file: Pick<StateFile<unknown>, 'save'>;
    /** The loaded content, or the defaults. */
    state: State;
    clock: Pick<Clock, 'now'>;
    /** Whether a change removed something that must not stay in the backup. */
    mustForget?: (before: State, after: State) => boolean;
  }) {
    this.#file = given.file;
    this.#clock = given.clock;
    this.#mustForget = given.mustForget ?? (() => false);
    this.#current = given.state;
  }

  /** Read only: changes go through `update`. */
  get current(): State {
    return this.#current;
  }

  /** Applies `change` to a copy, saves it and returns the result. When that is false, nothing is saved. */
  update<Result>(change: (draft: State) => Result): Result {
    const draft = structuredClone(this.#current);
    const result = change(draft);
    if (result === false) return result;
    draft.revision = (draft.revision % Number.MAX_SAFE_INTEGER) + 1;
    draft.updatedAt = new Date(this.#clock.now()).toISOString();
    this.#file.save(draft, { forgets: this.#mustForget(this.#current, draft) });
    this.#current = draft;
    return result;
  }
}
