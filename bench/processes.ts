import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** The kernel counts processor time in hundredths of a second. */
const ticksInASecond = 100;

/** Microseconds of processor time that Node takes to start on the machine that the goals were set for. */
const startOnThatMachine = 16_300;

const read = (path: string): string => {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    // The process has ended in the meantime.
    return '';
  }
};

/** The fields of `stat` after the program's name, which can contain spaces. */
const statistics = (pid: number): number[] => read(`/proc/${pid}/stat`).split(') ').at(-1)!.split(' ').map(Number);

/** A process with all its descendants. */
export function familyOf(pid: number): number[] {
  const all = readdirSync('/proc').map(Number).filter(Boolean);
  const family = new Set([pid]);
  for (let size = 0; size !== family.size; ) {
    size = family.size;
    for (const each of all) if (family.has(statistics(each)[1]!)) family.add(each);
  }
  return [...family];
}

/**
 * Megabytes that these processes use, with all of their shared libraries. The kernel's proportional size (PSS) would be
 * lower the more other programs use the same libraries.
 */
export function memoryOf(pids: number[]): number {
  const sharedFiles = new Map<string, number>();
  let kilobytes = 0;
  for (const pid of pids) {
    for (const mapping of read(`/proc/${pid}/smaps`).split(/^(?=[0-9a-f]+-[0-9a-f]+ )/m)) {
      const size = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(mapping)?.[1] ?? 0);
      const [, , offset, device, inode] = mapping.split(/\s+/, 5);
      if (inode === '0') {
        kilobytes += size('Pss');
        continue;
      }
      kilobytes += size('Private_Clean') + size('Private_Dirty');
      const part = `${device} ${inode} ${offset}`;
      const shared = size('Shared_Clean') + size('Shared_Dirty');
      sharedFiles.set(part, Math.max(shared, sharedFiles.get(part) ?? 0));
    }
  }
  for (const shared of sharedFiles.values()) kilobytes += shared;
  return kilobytes / 1024;
}

/** Collects the garbage of this process, so that it does not count in the next measurement. */
export function collectGarbage(): void {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
}

/** Processor time so far, in seconds. */
export function workOf(pids: number[]): number {
  const ticks = pids.map((pid) => {
    const fields = statistics(pid);
    return (fields[11] ?? 0) + (fields[12] ?? 0);
  });
  return ticks.reduce((sum, each) => sum + each, 0) / ticksInASecond;
}

/** The same for one process and its children that have ended. */
export const workWithChildrenOf = (pid: number): number =>
  statistics(pid)
    .slice(11, 15)
    .reduce((sum, each) => sum + each, 0) / ticksInASecond;

/**
 * Speed of a core, where 1 is that of the machine that the goals were set for. The work is a start of Node, which does a
 * little of everything, as the pet does. Of many starts the cheapest counts: other programs disturb the rest.
 */
export function speedOfMachine(): number {
  const work = 'const { user, system } = process.cpuUsage(); user + system';
  const starts = Array.from({ length: 40 }, () => Number(execFileSync(process.execPath, ['--print', work])));
  return startOnThatMachine / Math.min(...starts);
}

/** Load of these processes while `run` runs, in percent of one core. */
export async function loadDuring(pids: number[], run: () => Promise<unknown>): Promise<number> {
  const [started, before] = [performance.now(), workOf(pids)];
  await run();
  return ((workOf(pids) - before) / (performance.now() - started)) * 100_000;
}

/** Milliseconds since the process was started. */
export function ageOf(pid: number): number {
  const now = Number(read('/proc/uptime').split(' ')[0]);
  return (now - statistics(pid)[19]! / ticksInASecond) * 1000;
}
