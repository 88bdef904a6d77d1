import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, type Stats } from 'node:fs';

/** Fails for a symbolic link and does not block on a pipe. */
export const readSafely = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export const isMissing = (error: unknown) => (error as { code?: unknown } | null)?.code === 'ENOENT';

/** Does not follow a symbolic link. Undefined when nothing is there; other errors are thrown. */
export const statusOf = (path: string): Stats | undefined => lstatSync(path, { throwIfNoEntry: false });

/** Reads a small file that other programs may have replaced. Undefined when it is no regular file or too large. */
export function readRealFile(path: string, limitBytes: number): Buffer | undefined {
  // Windows has no O_NOFOLLOW: links are refused here.
  if (!lstatSync(path).isFile()) return undefined;
  const file = openSync(path, readSafely);
  try {
    const state = fstatSync(file);
    return state.isFile() && state.size <= limitBytes ? readFileSync(file) : undefined;
  } finally {
    closeSync(file);
  }
}
