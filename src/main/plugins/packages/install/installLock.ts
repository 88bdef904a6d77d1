import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { canonicalizeJcs } from '../../../base/canonicalJson.ts';
import type { PatientDisk } from '../../../base/disk.ts';
import { statusOf } from '../../../base/realFile.ts';
import { readCanonicalStateFile } from './installFiles.ts';
import { installerSchemaVersion, installLockOwnerSchema, PluginInstallV1Error } from './installFormat.ts';

/** Those that this process holds. Any other lock with its number was left by a process that had the number before. */
const held = new Set<string>();

/** Keeps other processes and other operations out. Nobody waits: whoever comes second is refused. */
export async function withInstallLock<Result>(
  root: string,
  disk: PatientDisk,
  operation: () => Promise<Result>,
): Promise<Result> {
  const lock = join(root, '.install-lock');
  if (held.has(lock)) throw new PluginInstallV1Error('INSTALL_BUSY', '插件安装器当前被占用');
  held.add(lock);
  try {
    const owner = await takeLock(lock, disk);
    try {
      return await operation();
    } finally {
      await remove(lock, owner, disk);
    }
  } finally {
    held.delete(lock);
  }
}

/**
 * A lock is a folder with the name of its owner in it. It comes into its place by one renaming, which fails while
 * another one is there, and goes by the name of its owner, which is new for each: nobody can remove one that he has not
 * seen. Nothing is flushed, because after a power cut nobody holds a lock.
 */
async function takeLock(lock: string, disk: PatientDisk): Promise<string> {
  const id = randomUUID();
  const [mine, owner] = [`${lock}-${id}`, `${id}.json`];
  try {
    const startedAt = new Date().toISOString();
    await disk.claimFolder(mine);
    const content = { schemaVersion: installerSchemaVersion, pid: process.pid, startedAt };
    await disk.write(join(mine, owner), canonicalizeJcs(content), 0o600);
    for (const other of readOwners(lock)) {
      if (!isStale(join(lock, other))) throw new Error('Somebody is at work');
      await remove(lock, other, disk);
    }
    await disk.rename(mine, lock);
    return owner;
  } catch (cause) {
    await disk.removeFolder(mine);
    throw new PluginInstallV1Error('INSTALL_BUSY', '插件安装器当前被占用', { cause });
  }
}

/** What was done is done: a lock that stays is taken by the next operation. */
async function remove(lock: string, owner: string, disk: PatientDisk): Promise<void> {
  try {
    await disk.remove(join(lock, owner));
    await disk.removeEmptyFolder(lock);
  } catch {}
}

const readOwners = (lock: string): string[] => (statusOf(lock) ? readdirSync(lock) : []);

/** Clocks and disks tell the time a little differently. */
const toleranceMs = 1000;

function isStale(path: string): boolean {
  const owner = readOwner(path);
  // After a restart of the machine the number may belong to any program.
  const machineStart = Date.now() - uptime() * 1000;
  return (
    !owner ||
    owner.pid === process.pid ||
    Date.parse(owner.startedAt) < machineStart - toleranceMs ||
    !isRunning(owner.pid)
  );
}

function readOwner(path: string) {
  try {
    return readCanonicalStateFile(path, installLockOwnerSchema, 'INSTALL_BUSY');
  } catch {
    return null;
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}
