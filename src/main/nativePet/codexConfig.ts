import { readlinkSync, realpathSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { Disk } from '../base/disk.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { isMissing, readRealFile, statusOf } from '../base/realFile.ts';
import { type NativePetSelections, selectionsIn, withSelections } from './selections.ts';

/** The configuration file of Codex, of which we touch two lines. Codex writes it too, so nothing waits in between. */
export class CodexConfig {
  readonly #path: string;
  readonly #disk: Disk;

  constructor(path: string, disk: Disk) {
    this.#path = path;
    this.#disk = disk;
  }

  /** Throws when the file is there and cannot be read. What makes no sense selects nothing. */
  shownSelections(): NativePetSelections {
    const bytes = this.#read();
    try {
      return selectionsIn(textOf(bytes));
    } catch {
      return { app: null, cli: null };
    }
  }

  /** Throws when these pets could not be selected, before anything has been touched. */
  selectionsBefore(wanted: NativePetSelections): NativePetSelections {
    const text = textOf(this.#read());
    withSelections(text, wanted);
    return selectionsIn(text);
  }

  /** Answers what brings the old file back. */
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

  /** A link stays one, and the rights of the file are those of its user from the first moment on. */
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

/** Throws for another encoding, which would be damaged by writing it back. */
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
