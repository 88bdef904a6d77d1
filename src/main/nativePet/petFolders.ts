import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Disk } from '../base/disk.ts';
import { statusOf } from '../base/realFile.ts';
import type { SwapNames } from '../base/swapFolder.ts';
import { NativePetError } from './petPackage.ts';

/** Hidden names, so that Codex does not take these folders for pets. */
export const petSwapNames: SwapNames = (name, id) => ({
  next: `.${name}.vantrel-${id}.tmp`,
  previous: `.${name}.vantrel-${id}.old`,
});

/** Whether the folder exists. Throws if it contains anything but plain files and folders, which we must not touch. */
export function assertSafeTarget(path: string): boolean {
  const status = statusOf(path);
  if (!status) return false;
  if (!status.isDirectory()) throw new NativePetError('UNSAFE_INSTALLATION');
  for (const entry of readdirSync(path, { withFileTypes: true })) {
    if (!entry.isFile()) assertSafeTarget(join(path, entry.name));
  }
  return true;
}

/** Only for folders that `assertSafeTarget` has checked. */
export function copyFolder(from: string, to: string, disk: Disk): void {
  disk.createFolder(to);
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) copyFolder(source, target, disk);
    else {
      disk.copy(source, target);
      disk.flush(target);
    }
  }
  disk.flushFolder(to);
}
