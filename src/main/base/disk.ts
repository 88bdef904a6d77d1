import {
  chmodSync,
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { open, rm, writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

/** Every step by which a store changes the disk, so that a test can watch the steps or stop between any two. */
export interface Disk {
  exists(path: string): boolean;
  createFolder(path: string): void;
  /** Fails when it exists, so that only one of several processes gets it. */
  claimFolder(path: string): void;
  /** Fails when the file exists. */
  create(path: string, mode: number): void;
  /** Creates or replaces the file; the mode counts for a new one. */
  write(path: string, content: string | Uint8Array, mode: number): void;
  copy(from: string, to: string): void;
  /** This and `flushFolder` do nothing on Windows, which supports neither. */
  setMode(path: string, mode: number): void;
  flushFolder(path: string): void;
  flush(path: string): void;
  rename(from: string, to: string): void;
  /** A missing file is fine. */
  remove(path: string): void;
  /** Fails when anything is in it. */
  removeEmptyFolder(path: string): void;
  /** With all that is in it. A missing folder is fine. */
  removeFolder(path: string): void;
}

const isWindows = process.platform === 'win32';

function flush(path: string, flags: string): void {
  const file = openSync(path, flags);
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** On Windows other programs, such as virus scanners, hold a new file for a moment. */
const isHeld = (error: unknown) => ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

/** Retries what fails because another program holds the file. */
export function insist(act: () => void): void {
  for (let pause = 5; ; pause *= 2) {
    try {
      act();
      return;
    } catch (error) {
      if (pause > 200 || !isHeld(error)) throw error;
    }
    // Blocks the process, which the callers do anyway while they write.
    for (const end = performance.now() + pause; performance.now() < end; );
  }
}

/** The same for folders, which are held as long as any of their files. Does not block the process. */
export async function insistPatiently(act: () => void): Promise<void> {
  for (let pause = 5; ; pause *= 2) {
    try {
      act();
      return;
    } catch (error) {
      if (pause > 2000 || !isHeld(error)) throw error;
    }
    await sleep(pause);
  }
}

export const systemDisk: Disk = {
  exists: existsSync,
  createFolder: (path) => void mkdirSync(path, { recursive: true, mode: 0o700 }),
  claimFolder: (path) => mkdirSync(path, { mode: 0o700 }),
  create: (path, mode) => writeFileSync(path, '', { mode, flag: 'wx' }),
  write: (path, content, mode) => writeFileSync(path, content, { mode }),
  copy: copyFileSync,
  setMode: (path, mode) => {
    if (!isWindows) chmodSync(path, mode);
  },
  flushFolder: (path) => {
    if (!isWindows) flush(path, 'r');
  },
  flush: (path) => flush(path, 'r+'),
  rename: isWindows ? (from, to) => insist(() => renameSync(from, to)) : renameSync,
  remove: (path) => rmSync(path, { force: true }),
  removeEmptyFolder: rmdirSync,
  removeFolder: (path) => rmSync(path, { force: true, recursive: true }),
};

/** For many steps in a row: slow ones are asynchronous, so that the pet stays smooth. */
export type PatientDisk = {
  readonly [Step in keyof Disk]: (
    ...given: Parameters<Disk[Step]>
  ) => ReturnType<Disk[Step]> | Promise<ReturnType<Disk[Step]>>;
};

async function flushLater(path: string, flags: string): Promise<void> {
  const file = await open(path, flags);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

export const patientDisk: PatientDisk = {
  ...systemDisk,
  write: (path, content, mode) => writeFile(path, content, { mode }),
  flush: (path) => flushLater(path, 'r+'),
  flushFolder: async (path) => {
    if (!isWindows) await flushLater(path, 'r');
  },
  rename: isWindows ? (from, to) => insistPatiently(() => renameSync(from, to)) : renameSync,
  // Only on Windows do other programs hold files.
  removeFolder: (path) => rm(path, { force: true, recursive: true, maxRetries: isWindows ? 8 : 0 }),
};
