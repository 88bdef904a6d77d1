import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { canonicalizeJcs } from '../../../base/canonicalJson.ts';
import type { PatientDisk } from '../../../base/disk.ts';
import { statusOf } from '../../../base/realFile.ts';
import { readCanonicalStateFile } from './installFiles.ts';
import { installerSchemaVersion, installLockOwnerSchema, PluginInstallV1Error } from './installFormat.ts';

/** The locks that this process holds. Any other one with its id was left by an earlier process that had the same id. */
const heldLocks = new Set<string>();

/** Keeps other processes and other operations out. Throws at once when the lock is taken. */
export async function withInstallLock<Result>(
  root: string,
  disk: PatientDisk,
  operation: () => Promise<Result>,
): Promise<Result> {
  const lock = join(root, '.install-lock');
  if (heldLocks.has(lock)) throw new PluginInstallV1Error('INSTALL_BUSY', '插件安装器当前被占用');
  heldLocks.add(lock);
  try {
    const owner = await takeLock(lock, disk);
    try {
      return await operation();
    } finally {
      await remove(lock, owner, disk);
    }
  } finally {
    heldLocks.delete(lock);
  }
}

/**
 * A lock is a folder with one file in it, whose name is new for each owner. The folder is renamed into its place, which
 * fails while another lock is there. It is removed by the name of its file, so nobody can remove a newer lock than the
 * one he has read. Nothing is flushed, because after a power cut nobody holds a lock.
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

/** Errors are ignored: the work is done, and the next operation takes over a lock that stays. */
async function remove(lock: string, owner: string, disk: PatientDisk): Promise<void> {
  try {
    await disk.remove(join(lock, owner));
    await disk.removeEmptyFolder(lock);
  } catch {}
}

const readOwners = (lock: string): string[] => (statusOf(lock) ? readdirSync(lock) : []);

/** The times of the clock and of `uptime` differ a little. */
const toleranceMs = 1000;

function isStale(path: string): boolean {
  const owner = readOwner(path);
  // After a restart of the machine the process id may belong to any program.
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
