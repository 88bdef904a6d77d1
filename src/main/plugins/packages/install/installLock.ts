import { uptime } from 'node:os';
import { join } from 'node:path';
import { canonicalizeJcs } from '../../../base/canonicalJson.ts';
import type { PatientDisk } from '../../../base/disk.ts';
import { statusOf } from '../../../base/realFile.ts';
import { readCanonicalStateFile, writeNewFile } from './installFiles.ts';
import { installerSchemaVersion, installLockOwnerSchema, PluginInstallV1Error } from './installFormat.ts';

/** Those that this process holds. Any other lock with its number was left by a process that had the number before. */
const held = new Set<string>();

const busy = (message: string, cause?: unknown) => new PluginInstallV1Error('INSTALL_BUSY', message, { cause });

/** Keeps other processes and other operations out. Nobody waits: whoever comes second is refused. */
export async function withInstallLock<Result>(
  root: string,
  disk: PatientDisk,
  operation: () => Promise<Result>,
): Promise<Result> {
  const lock = join(root, '.install-lock');
  if (held.has(lock)) throw busy('插件安装器当前被其他进程占用');
  held.add(lock);
  try {
    await takeLock(lock, disk);
    try {
      return await operation();
    } finally {
      await release(lock, disk);
    }
  } finally {
    held.delete(lock);
  }
}

async function takeLock(lock: string, disk: PatientDisk): Promise<void> {
  try {
    await disk.claimFolder(lock);
  } catch (error) {
    if (statusOf(lock) && !isStale(lock)) throw busy('插件安装器当前被其他进程占用', error);
    try {
      await disk.removeFolder(lock);
      await disk.claimFolder(lock);
    } catch (cause) {
      throw busy('插件安装器当前被占用', cause);
    }
  }
  try {
    const startedAt = new Date().toISOString();
    const owner = { schemaVersion: installerSchemaVersion, pid: process.pid, startedAt };
    await writeNewFile(join(lock, 'owner.json'), canonicalizeJcs(owner), disk);
    await disk.flushFolder(lock);
  } catch (cause) {
    await release(lock, disk);
    throw busy('无法持久化插件安装锁', cause);
  }
}

/** What was done is done: a lock that stays is taken by the next operation. */
async function release(lock: string, disk: PatientDisk): Promise<void> {
  try {
    await disk.removeFolder(lock);
    await disk.flushFolder(join(lock, '..'));
  } catch {}
}

/** Clocks and disks tell the time a little differently. */
const toleranceMs = 1000;
/** Whoever makes a lock writes his name into it at once. */
const namelessMs = 10_000;

function isStale(lock: string): boolean {
  const now = Date.now();
  const owner = readOwner(lock);
  if (!owner) {
    const madeAt = statusOf(lock)?.mtimeMs ?? 0;
    return madeAt < Math.max(performance.timeOrigin - toleranceMs, now - namelessMs);
  }
  // After a restart of the machine the number may belong to any program.
  const machineStart = now - uptime() * 1000;
  return owner.pid === process.pid || Date.parse(owner.startedAt) < machineStart - toleranceMs || !isRunning(owner.pid);
}

function readOwner(lock: string) {
  try {
    return readCanonicalStateFile(join(lock, 'owner.json'), installLockOwnerSchema, 'INSTALL_BUSY');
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
