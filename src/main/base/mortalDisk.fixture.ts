import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type Disk, systemDisk } from './disk.ts';

/**
 * The real disk for tests, with a list of all that was done to it. At the step `diesAt` the process "is killed":
 * a write or copy is left half done, anything else undone, and nothing works from then on. Flushes are only listed.
 */
export class MortalDisk implements Disk {
  readonly steps: string[] = [];
  readonly #diesAt: number;

  constructor(diesAt = Number.POSITIVE_INFINITY) {
    this.#diesAt = diesAt;
  }

  get isDead(): boolean {
    return this.steps.length > this.#diesAt;
  }

  exists(path: string): boolean {
    return systemDisk.exists(path);
  }

  createFolder(path: string): void {
    this.#step('createFolder', [path], () => systemDisk.createFolder(path));
  }

  claimFolder(path: string): void {
    this.#step('claimFolder', [path], () => systemDisk.claimFolder(path));
  }

  create(path: string, mode: number): void {
    this.#step('create', [path], () => systemDisk.create(path, mode));
  }

  write(path: string, content: string | Uint8Array, mode: number): void {
    const half = content.slice(0, content.length / 2);
    const write = (part: string | Uint8Array) => systemDisk.write(path, part, mode);
    this.#step(
      'write',
      [path],
      () => write(content),
      () => write(half),
    );
  }

  copy(from: string, to: string): void {
    const half = () => readFileSync(from).subarray(0, readFileSync(from).length / 2);
    this.#step(
      'copy',
      [from, to],
      () => systemDisk.copy(from, to),
      () => systemDisk.write(to, half(), 0o600),
    );
  }

  setMode(path: string, mode: number): void {
    this.#step('setMode', [path], () => systemDisk.setMode(path, mode));
  }

  flush(path: string): void {
    this.#step('flush', [path], () => statSync(path));
  }

  flushFolder(path: string): void {
    this.#step('flushFolder', [path], () => statSync(path));
  }

  rename(from: string, to: string): void {
    this.#step('rename', [from, to], () => systemDisk.rename(from, to));
  }

  remove(path: string): void {
    this.#step('remove', [path], () => systemDisk.remove(path));
  }

  removeEmptyFolder(path: string): void {
    this.#step('removeEmptyFolder', [path], () => systemDisk.removeEmptyFolder(path));
  }

  removeFolder(path: string): void {
    // Removes the last entry: without the first one the folder would already look incomplete.
    const removeLast = () =>
      readdirSync(path)
        .slice(-1)
        .forEach((name) => void systemDisk.removeFolder(join(path, name)));
    this.#step(
      'removeFolder',
      [path],
      () => systemDisk.removeFolder(path),
      () => systemDisk.exists(path) && removeLast(),
    );
  }

  #step(name: string, paths: string[], whole: () => void, half?: () => void): void {
    if (this.isDead) throw new Error('The process is dead');
    this.steps.push([name, ...paths.map((path) => basename(path))].join(' '));
    if (this.isDead) {
      half?.();
      throw new Error('The process was killed');
    }
    whole();
  }
}

/** The real disk without flushes, for tests that write a lot and simulate no crash. */
export const hastyDisk: Disk = { ...systemDisk, flush() {}, flushFolder() {} };
