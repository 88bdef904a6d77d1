import { readFileSync, statSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import { type Disk, systemDisk } from './disk.ts';
import { type PrivateFileOptions, putAside, writePrivateFile } from './privateFile.ts';

export type StateFileTrouble = 'unreadable' | 'backup unreadable' | 'not put aside' | 'not written' | 'not flushed';

export interface StateFileOptions<Content> extends Pick<PrivateFileOptions, 'folder'> {
  path: string;
  /** What a text of this or an earlier version says. Throws for one that cannot be trusted; such a text is never written. */
  parse: (text: string) => Content;
  /** By default JSON that people can read. */
  format?: (content: object) => string;
  /** A longer file counts as damaged. */
  maxBytes?: number;
  /** The backup also stands in for a file that is gone. By default whoever deletes the file begins anew. */
  outlivesDeletion?: boolean;
  /** A damaged file stays in the folder under another name (default), or is written over. */
  keepsDamaged?: boolean;
  /** Path of the temporary file of one write, which must be free. */
  temporary?: () => string;
  /** Takes what goes wrong. What it throws reaches the caller, in place of a recovery or of the error of a write. */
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
  readonly #options: StateFileOptions<Content>;
  readonly #disk: Disk;
  readonly #backupPath: string;
  /** What lies at the path cannot be used: it must not become the backup. */
  #isDamaged = false;
  #mustBeKept = false;

  constructor(options: StateFileOptions<Content>) {
    this.#options = options;
    this.#disk = options.disk ?? systemDisk;
    this.#backupPath = `${options.path}.bak`;
  }

  exists(): boolean {
    const { path, outlivesDeletion = false } = this.#options;
    return this.#disk.exists(path) || (outlivesDeletion && this.#disk.exists(this.#backupPath));
  }

  /** What is stored, if it can be read. Otherwise the file is put aside, so that the next start begins anew. */
  load(): { content: Content; isBackup: boolean } | undefined {
    for (const { isBackup, read } of this.versions()) {
      try {
        return { content: read(), isBackup };
      } catch (error) {
        this.#options.report(isBackup ? 'backup unreadable' : 'unreadable', error);
      }
    }
    if (this.#isDamaged) this.#putAside('move');
    return undefined;
  }

  /** The file, then its backup, for a caller who has to try whether they open. Asking for the second rejects the first. */
  *versions(): Generator<StoredVersion<Content>> {
    const { path, keepsDamaged = true } = this.#options;
    this.#isDamaged = false;
    if (!this.exists()) return;
    if (this.#disk.exists(path)) {
      yield { isBackup: false, read: () => this.#read(path) };
      this.#isDamaged = true;
      this.#mustBeKept = keepsDamaged;
    }
    if (this.#disk.exists(this.#backupPath)) yield { isBackup: true, read: () => this.#read(this.#backupPath) };
  }

  /** `forgets`: nothing of the version before may stay, so that the backup gets the new content too. */
  save(content: object, { forgets = false } = {}): void {
    const { path, parse, format = (value) => JSON.stringify(value, null, 2), report } = this.#options;
    const text = format(content);
    parse(text);
    try {
      if (this.#isDamaged && this.#mustBeKept) this.#putAside('copy');
      // The backup comes first: a file without what was to be forgotten never has a backup that still knows it.
      if (forgets) this.#write(this.#backupPath, text);
      this.#write(path, text, !forgets && !this.#isDamaged);
    } catch (error) {
      report('not written', error);
      throw error;
    }
    this.#isDamaged = false;
  }

  #read(path: string): Content {
    const { parse, maxBytes = Number.POSITIVE_INFINITY } = this.#options;
    const file = statSync(path);
    if (!file.isFile() || file.size > maxBytes) throw new Error('Not a file of ours');
    return parse(readFileSync(path, 'utf8'));
  }

  #write(path: string, text: string, backup = false): void {
    const { folder, temporary, report } = this.#options;
    const onLateFailure = (error: unknown) => report('not flushed', error);
    writePrivateFile(path, text, { backup, folder, temporary: temporary?.(), onLateFailure, disk: this.#disk });
  }

  /** A copy leaves the file in place until it is written over: without it the next start would begin anew. */
  #putAside(way: 'move' | 'copy'): void {
    const { path, clock, report } = this.#options;
    try {
      putAside(path, { now: () => clock.now(), keep: way === 'copy', disk: this.#disk });
      this.#mustBeKept = false;
      this.#isDamaged = way === 'copy';
    } catch (error) {
      report('not put aside', error);
    }
  }
}

/** What a state says about itself. The revision counts its changes. */
export interface Stamp {
  revision: number;
  updatedAt: string;
}

/** The state of one feature: each change is on the disk before anybody can read it; one that cannot be written never happened. */
export class StateStore<State extends Stamp> {
  readonly #file: Pick<StateFile<unknown>, 'save'>;
  readonly #clock: Pick<Clock, 'now'>;
  readonly #mustForget: (before: State, after: State) => boolean;
  #current: State;

  constructor(given: {
    file: Pick<StateFile<unknown>, 'save'>;
    /** What the file holds, or what to begin with. */
    state: State;
    clock: Pick<Clock, 'now'>;
    /** Whether a change took out something that must not live on in the backup. */
    mustForget?: (before: State, after: State) => boolean;
  }) {
    this.#file = given.file;
    this.#clock = given.clock;
    this.#mustForget = given.mustForget ?? (() => false);
    this.#current = given.state;
  }

  /** To be read only. */
  get current(): State {
    return this.#current;
  }

  /** Gives back what the change answers. One that answers false has changed nothing, and nothing is written. */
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
