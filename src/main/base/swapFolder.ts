import { randomUUID } from 'node:crypto';
import { lstatSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type Disk, systemDisk } from './disk.ts';

/** Names of the new and the old folder while both lie beside the final path. `id` is unique to a swap. */
export type SwapNames = (name: string, id: string) => { next: string; previous: string };

export interface SwapOptions {
  /**
   * Runs when the new folder is in place, to write settings that name it or to check the result. When it throws, the
   * old folder is back before the error reaches the caller, who undoes his own steps.
   */
  settle?: () => void | Promise<void>;
  /** For applications, whose folders lie among those of other programs. */
  names?: SwapNames;
  /**
   * Called when the old folder could not be put back. By default such errors are ignored, and the first one is thrown.
   */
  onUndoFailed?: (error: unknown) => void;
  disk?: Disk;
}

const defaultNames: SwapNames = (name, id) => ({ next: `${name}.tmp-${id}`, previous: `${name}.bak-${id}` });
/** Ids of running swaps, whose folders are no leftovers. */
const underWay = new Set<string>();
const uuid = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/;

/**
 * Replaces a folder (or file). `build` creates the new one beside the old, so that readers always find a complete one.
 * Throws when a link or something of another kind is in the place.
 */
export async function swapFolder(
  path: string,
  build: (next: string) => void | Promise<void>,
  options: SwapOptions = {},
): Promise<void> {
  const { settle, names = defaultNames, onUndoFailed = () => {}, disk = systemDisk } = options;
  mendSwap(path, options);
  const id = randomUUID();
  const beside = names(basename(path), id);
  const next = join(dirname(path), beside.next);
  const previous = join(dirname(path), beside.previous);
  const undo = (step: () => void) => {
    try {
      step();
    } catch (error) {
      onUndoFailed(error);
    }
  };
  let hasOld = false;
  let isPlaced = false;
  underWay.add(id);
  try {
    disk.createFolder(dirname(path));
    await build(next);
    flushAll(next, disk);
    hasOld = isReplaceable(path, next);
    if (hasOld) disk.rename(path, previous);
    disk.rename(next, path);
    isPlaced = true;
    disk.flushFolder(dirname(path));
    await settle?.();
  } catch (error) {
    if (isPlaced) undo(() => disk.rename(path, next));
    if (hasOld && disk.exists(previous)) undo(() => disk.rename(previous, path));
    undo(() => disk.removeFolder(next));
    throw error;
  } finally {
    underWay.delete(id);
  }
  // What cannot be deleted now is deleted before the next swap.
  undo(() => disk.removeFolder(previous));
}

/** Cleans up after a swap that a crash interrupted. The old folder comes back if there is no new one. */
export function mendSwap(path: string, { names = defaultNames, disk = systemDisk }: SwapOptions = {}): void {
  const folder = dirname(path);
  if (!disk.exists(folder)) return;
  for (const name of readdirSync(folder)) {
    const [id] = name.match(uuid) ?? [];
    if (!id || underWay.has(id)) continue;
    const { next, previous } = names(basename(path), id);
    if (name === previous && !disk.exists(path)) disk.rename(join(folder, previous), path);
    else if (name === previous || name === next) disk.removeFolder(join(folder, name));
  }
}

function isReplaceable(path: string, next: string): boolean {
  const old = lstatSync(path, { throwIfNoEntry: false });
  if (!old) return false;
  const isSameKind = lstatSync(next).isDirectory() ? old.isDirectory() : old.isFile();
  if (!isSameKind) throw new Error('What lies in the place is not ours to replace');
  return true;
}

/** Otherwise the new name could lead to empty files after a power cut. */
function flushAll(path: string, disk: Disk): void {
  if (lstatSync(path).isDirectory()) {
    for (const name of readdirSync(path)) flushAll(join(path, name), disk);
    disk.flushFolder(path);
  } else disk.flush(path);
}
