import { randomBytes, randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative } from 'node:path';
import type { z } from 'zod';
import { parseJson } from '../../shared/json.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { isMissing, readRealFile, statusOf } from '../base/realFile.ts';
import type { SwapNames } from '../base/swapFolder.ts';
import { AdapterError } from './adapterError.ts';

interface Words {
  /** For a folder that is a symbolic link or not a folder. */
  folder: string;
  /** The same for our own folders, where the message differs. */
  ownFolder?: string;
  /** For a file that is a symbolic link, not a file, or of an impossible size. */
  file: string;
  /** For something to be removed that is not a file. */
  removal: string;
}

/** Error messages of each integration. `browserHost` is the program that browsers start for our extension. */
const words = {
  terminal: {
    folder: 'Shell integration directory must be a real directory',
    file: 'Shell integration file must be a bounded regular file',
    removal: 'Shell integration target must be a regular file',
  },
  browser: {
    folder: 'Browser integration directory must be a real directory',
    file: 'Browser integration file must be a bounded regular file',
    removal: 'Browser integration target must be a regular file',
  },
  browserHost: {
    folder: 'BROWSER_NATIVE_DIRECTORY_REJECTED',
    file: 'BROWSER_NATIVE_FILE_REJECTED',
    removal: 'BROWSER_NATIVE_FILE_REJECTED',
  },
  obsidian: {
    folder: 'Obsidian integration directory must be real',
    file: 'Obsidian integration file is invalid',
    removal: 'Obsidian integration file is not regular',
  },
  jetbrains: {
    folder: 'JetBrains plugins directory must be a real directory',
    file: 'JetBrains plugin archive is invalid',
    removal: 'JetBrains plugin target must be a regular file',
  },
  blender: {
    folder: 'Blender integration directory must be real',
    file: 'Blender integration file is invalid',
    removal: 'Blender integration file is not regular',
  },
  wps: {
    folder: 'WPS integration directory must be real',
    ownFolder: 'WPS private directory must be real',
    file: 'WPS integration file is invalid',
    removal: 'WPS integration file is not regular',
  },
} satisfies Record<string, Words>;

/** Prefixes of temporary files, where those are hidden. `removeLeftovers` finds them by it. */
const hiddenPrefixes: Partial<Record<keyof typeof words, string>> = {
  terminal: '.vantrel-pal-',
  jetbrains: '.vantrel-pal-',
  browser: '.vantrel-browser-',
};

function orNull<Result>(read: () => Result): Result | null {
  try {
    return read();
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

const stateFileLimit = 1_048_576;
const installationId = /^[0-9a-f]{32}$/;
const temporaryName = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/** Parses the content of a file, or throws `refusal` if it is not JSON of this form. */
export function parseJsonAs<Schema extends z.ZodType>(text: string, schema: Schema, refusal: string): z.output<Schema> {
  const { success, data } = schema.safeParse(parseJson(text));
  if (!success) throw new AdapterError(refusal);
  return data;
}

export const newInstallationId = (): string => randomBytes(16).toString('hex');

/** Names for `swapFolder` of what lies beside a folder (or file) while it is replaced. */
export const stagingNames =
  (beginning: string, endings = { next: '.staging', previous: '.backup' }): SwapNames =>
  (_, id) => ({ next: `${beginning}-${id}${endings.next}`, previous: `${beginning}-${id}${endings.previous}` });

/**
 * Reads and writes the files of one integration, in our own folders and in those of the user and the application. It
 * never follows symbolic links, and throws for anything that is not the expected kind of file or folder.
 */
export class IntegrationFiles {
  readonly #link: keyof typeof words;
  readonly #words: Words;
  readonly #own: readonly string[];
  readonly #disk: Disk;

  /** `own` are the folders that only we use. They are closed to other users; all others keep their mode. */
  constructor(link: keyof typeof words, { own, disk = systemDisk }: { own: readonly string[]; disk?: Disk }) {
    this.#link = link;
    this.#words = words[link];
    this.#own = own;
    this.#disk = disk;
  }

  /** Creates one of our own folders if it is missing, and closes it to other users. */
  preparePrivateDirectory(path: string): void {
    this.#prepare(path, this.#words.ownFolder ?? this.#words.folder);
    this.#disk.setMode(path, 0o700);
  }

  prepareOwnFolders(): void {
    for (const path of this.#own) this.preparePrivateDirectory(path);
  }

  /** Creates a folder among those of the application if it is missing. */
  prepareApplicationDirectory(path: string): void {
    this.#prepare(path, this.#words.folder);
  }

  pathExists(path: string): boolean {
    return statusOf(path) !== undefined;
  }

  /** Throws for a missing file, for anything but a file, and for a size outside the limits. */
  readBoundedFile(path: string, limit: number, atLeast = 0): Buffer {
    const bytes = this.#refusing(this.#words.file, () => readRealFile(path, limit));
    if (!bytes || bytes.length < atLeast) throw new AdapterError(this.#words.file);
    return bytes;
  }

  /** Null for a missing file. */
  readOptionalBoundedFile(path: string, limit: number): Buffer | null {
    return orNull(() => this.readBoundedFile(path, limit));
  }

  /**
   * Also throws for text that is not UTF-8, since writing it back would damage it. A byte order mark stays in the
   * text for the same reason.
   */
  readBoundedText(path: string, limit: number): string {
    const bytes = this.readBoundedFile(path, limit);
    try {
      return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    } catch {
      throw new AdapterError(this.#words.file);
    }
  }

  readOptionalBoundedText(path: string, limit: number): string | null {
    return orNull(() => this.readBoundedText(path, limit));
  }

  /** Other programs read the old content or the new, never half of it. */
  writeIntegrationFileAtomic(path: string, content: string | Uint8Array, mode = 0o600): void {
    const folder = dirname(path);
    if (this.#isOwn(folder)) this.preparePrivateDirectory(folder);
    else this.prepareApplicationDirectory(folder);
    const hidden = hiddenPrefixes[this.#link];
    const temporary = join(folder, `${hidden ?? `${basename(path)}.`}${randomUUID()}.tmp`);
    writePrivateFile(path, content, { mode, temporary, folder: 'leave', disk: this.#disk });
  }

  /** Removes the temporary files of interrupted writes. Never throws. */
  removeLeftovers(folders: Iterable<string>): void {
    const hidden = hiddenPrefixes[this.#link];
    const isOurs = (name: string) => hidden && name.startsWith(hidden) && temporaryName.test(name.slice(hidden.length));
    for (const folder of new Set(folders)) {
      try {
        for (const name of readdirSync(folder).filter(isOurs)) this.removeIntegrationFile(join(folder, name));
      } catch {
        // The next use of the folder reports what is wrong with it.
      }
    }
  }

  /** Writes back what was read before a failed change. Never throws. */
  restoreIntegrationFile(path: string, previous: string | Uint8Array | null, mode = 0o600): void {
    try {
      if (previous === null) this.removeIntegrationFile(path);
      else this.writeIntegrationFileAtomic(path, previous, mode);
    } catch {
      // The error to report is the one that made the change fail.
    }
  }

  /** Does nothing for a missing file. */
  removeIntegrationFile(path: string): void {
    if (this.hasOwnFile(path)) this.#disk.remove(path);
  }

  /** Whether a file is there. Throws for anything but a file, which is not ours to remove or replace. */
  hasOwnFile(path: string): boolean {
    const state = statusOf(path);
    if (state && !state.isFile()) throw new AdapterError(this.#words.removal);
    return state !== undefined;
  }

  /** Runs a change of several files. When it fails, all of them get their old content and mode back. */
  async changeTogether<Result>(
    paths: readonly string[],
    change: () => Result | Promise<Result>,
    limit = stateFileLimit,
  ): Promise<Result> {
    const before = paths.map((path) => ({
      path,
      content: this.readOptionalBoundedFile(path, limit),
      mode: (statusOf(path)?.mode ?? 0o600) & 0o777,
    }));
    try {
      return await change();
    } catch (error) {
      for (const { path, content, mode } of before.reverse()) this.restoreIntegrationFile(path, content, mode);
      throw error;
    }
  }

  /** Null for a missing or invalid id. The next installation creates a new one. */
  readInstallationId(path: string): string | null {
    const id = this.readOptionalBoundedFile(path, 128)?.toString('latin1').trim();
    return id !== undefined && installationId.test(id) ? id : null;
  }

  #prepare(path: string, refusal: string): void {
    if (!this.pathExists(path)) this.#disk.createFolder(path);
    if (!statusOf(path)?.isDirectory()) throw new AdapterError(refusal);
  }

  #isOwn(folder: string): boolean {
    return this.#own.some((own) => {
      const way = relative(own, folder);
      return !isAbsolute(way) && way.split(/[\\/]/)[0] !== '..';
    });
  }

  /** ELOOP means that a symbolic link has taken the place of the file since it was checked. */
  #refusing<Result>(refusal: string, read: () => Result): Result {
    try {
      return read();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ELOOP') throw new AdapterError(refusal);
      throw error;
    }
  }
}
