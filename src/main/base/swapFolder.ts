import { randomUUID } from 'node:crypto';
import { lstatSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type Disk, systemDisk } from './disk.ts';

/** The names under which the new and the old one lie beside the folder. The id is new for each swap. */
export type SwapNames = (name: string, id: string) => { next: string; previous: string };

export interface SwapOptions {
  /**
   * What has to succeed for the new folder to stay: settings that name it, files of state, a look at the result. When it
   * fails, the old folder is back before the failure reaches the caller, who undoes his own steps.
   */
  settle?: () => void | Promise<void>;
  /** For applications, whose folders lie among those of others. */
  names?: SwapNames;
  /** For whoever has to tell that the old folder could not be put back. By default only the first failure counts. */
  onUndoFailed?: (error: unknown) => void;
  disk?: Disk;
}

const defaultNames: SwapNames = (name, id) => ({ next: `${name}.tmp-${id}`, previous: `${name}.bak-${id}` });
/** Swaps that are under way: theirs is no leftover. */
const underWay = new Set<string>();
const uuid = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/;

/**
 * Puts a new folder (or file) in the place of the old one. `build` makes it beside the old one, complete and checked,
 * so that whoever reads it finds one of the two, whole. Links and things of another kind are left alone.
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
  // It is done: what cannot be cleared away now goes before the next swap.
  undo(() => disk.removeFolder(previous));
}

/** Clears up after a swap during which the program was killed: the old folder comes back if there is no new one. */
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

/** After a power cut a new name must not lead to empty files. */
function flushAll(path: string, disk: Disk): void {
  if (lstatSync(path).isDirectory()) {
    for (const name of readdirSync(path)) flushAll(join(path, name), disk);
    disk.flushFolder(path);
  } else disk.flush(path);
}
