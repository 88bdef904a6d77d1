import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, type Stats } from 'node:fs';

/** A link is not followed, and a pipe does not keep us waiting. */
export const readSafely = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export const isMissing = (error: unknown) => (error as { code?: unknown } | null)?.code === 'ENOENT';

/** What lies at a path itself, not where it leads. None for a missing one; every other failure is passed on. */
export const statusOf = (path: string): Stats | undefined => lstatSync(path, { throwIfNoEntry: false });

/** Reads a small file that other programs may have replaced by anything. None for what is no file or too large. */
export function readRealFile(path: string, limitBytes: number): Buffer | undefined {
  // Where links cannot be refused while opening, this look has to do.
  if (!lstatSync(path).isFile()) return undefined;
  const file = openSync(path, readSafely);
  try {
    const state = fstatSync(file);
    return state.isFile() && state.size <= limitBytes ? readFileSync(file) : undefined;
  } finally {
    closeSync(file);
  }
}
