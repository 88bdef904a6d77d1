import { readlinkSync, realpathSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { Disk } from '../base/disk.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { isMissing, readRealFile, statusOf } from '../base/realFile.ts';
import { type NativePetSelections, selectionsIn, withSelections } from './selections.ts';

/** The configuration file of Codex, in which we change two lines. Codex writes it too, so all here is synchronous. */
export class CodexConfig {
  readonly #path: string;
  readonly #disk: Disk;

  constructor(path: string, disk: Disk) {
    this.#path = path;
    this.#disk = disk;
  }

  /** Throws when the file exists but cannot be read. An invalid one counts as selecting nothing. */
  shownSelections(): NativePetSelections {
    const bytes = this.#read();
    try {
      return selectionsIn(textOf(bytes));
    } catch {
      return { app: null, cli: null };
    }
  }

  /** Throws if these pets could not be selected. Changes nothing. */
  selectionsBefore(wanted: NativePetSelections): NativePetSelections {
    const text = textOf(this.#read());
    withSelections(text, wanted);
    return selectionsIn(text);
  }

  /** Returns a function that restores the old file. */
  select(selections: NativePetSelections): () => void {
    const before = this.#read();
    this.#write(withSelections(textOf(before), selections));
    return () => (before ? this.#write(before) : this.#disk.remove(leadsTo(this.#path)));
  }

  #read(): Buffer | undefined {
    const path = leadsTo(this.#path);
    if (!statusOf(path)) return undefined;
    const bytes = readRealFile(path, maxBytes);
    if (!bytes) throw new Error('The configuration of Codex is no file');
    return bytes;
  }

  /** Writes through a symbolic link, and creates the new file with the mode of the old one. */
  #write(content: string | Buffer): void {
    const path = leadsTo(this.#path);
    const temporary = `${path}.vantrel.tmp`;
    const mode = statusOf(path)?.mode;
    this.#disk.remove(temporary);
    writePrivateFile(path, content, {
      temporary,
      mode: mode === undefined ? undefined : mode & 0o777,
      disk: this.#disk,
      onLateFailure() {},
    });
  }
}

const maxBytes = 16 * 1024 * 1024;

/** Throws for text that is not UTF-8, since writing it back would damage it. */
const textOf = (bytes: Buffer | undefined): string =>
  new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);

function leadsTo(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    if (!isMissing(error)) throw error;
    return statusOf(path)?.isSymbolicLink() ? resolve(dirname(path), readlinkSync(path)) : path;
  }
}
