import { dirname, join, parse } from 'node:path';
import { type Disk, systemDisk } from './disk.ts';

export interface PrivateFileOptions {
  /** Keeps the file as it was before under its name with ".bak" added. */
  backup?: boolean;
  /** By default only the owner reads and writes the file. */
  mode?: number;
  /** Path of the temporary file, which must be free. By default the file's name with ".tmp" added; a leftover is replaced. */
  temporary?: string;
  /** The containing folder is made when it is missing (default), is closed to other users as well, or is left as it is. */
  folder?: 'create' | 'close' | 'leave';
  /** Called with an error that comes when the new content is already in place. By default it is thrown. */
  onLateFailure?: (error: unknown) => void;
  disk?: Disk;
}

/**
 * Writes a file atomically: a reader finds the old content or the new, also after a crash. When it throws, no temporary
 * file is left behind.
 */
export function writePrivateFile(path: string, content: string | Uint8Array, options: PrivateFileOptions = {}): void {
  const { backup = false, mode = 0o600, temporary, folder = 'create', disk = systemDisk } = options;
  const next = temporary ?? `${path}.tmp`;
  const previous = `${path}.bak.tmp`;
  if (folder !== 'leave') disk.createFolder(dirname(path));
  if (folder === 'close') disk.setMode(dirname(path), 0o700);
  // Each step opens the file anew, so it may be write-protected only after the last.
  const modeMeanwhile = mode | 0o600;
  if (temporary !== undefined) disk.create(next, modeMeanwhile);
  try {
    disk.write(next, content, modeMeanwhile);
    disk.flush(next);
    disk.setMode(next, mode);
    if (backup && disk.exists(path)) {
      copyPrivately(path, previous, disk);
      disk.rename(previous, `${path}.bak`);
    }
    disk.rename(next, path);
  } catch (error) {
    removeQuietly(next, disk);
    if (backup) removeQuietly(previous, disk);
    throw error;
  }
  try {
    disk.flushFolder(dirname(path));
  } catch (error) {
    if (!options.onLateFailure) throw error;
    options.onLateFailure(error);
  }
}

/**
 * Renames an unreadable "name.json" to "name.corrupt-<time>.json" and returns the new path. With `keep` it is copied,
 * and stays in place until something better is written.
 */
export function putAside(path: string, options: { now: () => number; keep?: boolean; disk?: Disk }): string {
  const { now, keep = false, disk = systemDisk } = options;
  const { dir, name, ext } = parse(path);
  const candidate = (suffix = '') => join(dir, `${name}.corrupt-${now()}${suffix}${ext}`);
  let aside = candidate();
  for (let attempt = 1; disk.exists(aside); attempt++) aside = candidate(`-${attempt}`);
  if (!keep) {
    disk.rename(path, aside);
    disk.setMode(aside, 0o600);
    return aside;
  }
  try {
    copyPrivately(path, aside, disk);
  } catch (error) {
    removeQuietly(aside, disk);
    throw error;
  }
  return aside;
}

function copyPrivately(from: string, to: string, disk: Disk): void {
  disk.copy(from, to);
  disk.setMode(to, 0o600);
  disk.flush(to);
}

function removeQuietly(path: string, disk: Disk): void {
  try {
    disk.remove(path);
  } catch {
    // What stopped the write may also stop the cleaning up; the first failure is the one to report.
  }
}
