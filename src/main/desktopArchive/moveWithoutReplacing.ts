import { execFile } from 'node:child_process';
import { type BigIntStats, lstatSync, renameSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { isMissing } from '../base/realFile.ts';

const run = promisify(execFile);

async function look(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/**
 * Renames within a file system; false when something has the new name. Node's own rename would
 * replace it, and looking first leaves a moment in which another program can take the name.
 */
export async function moveWithoutReplacing(from: string, to: string, platform = process.platform): Promise<boolean> {
  if (platform !== 'linux') {
    // Node has nothing better there. Both lines are synchronous, so that no other move of ours comes in between.
    if (lstatSync(to, { throwIfNoEntry: false })) return false;
    renameSync(from, to);
    return true;
  }
  const item = await look(from);
  // Between file systems mv would copy and delete, and could be stopped half way.
  if (!item || item.dev !== (await look(dirname(to)))?.dev) throw new Error(`${from} cannot be renamed to ${to}`);
  const failure = await run('mv', ['-nT', '--', from, to]).then(
    () => undefined,
    (error: Error) => error,
  );
  // Depending on its version mv calls a taken name a success or a failure, so the files tell.
  if (!failure && (await look(from))?.ino !== item.ino) return true;
  if (await look(to)) return false;
  throw failure ?? new Error(`${from} was not moved`);
}
