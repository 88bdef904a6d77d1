import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { until } from '../test/harness/until.ts';
import type { Subject } from './subject.ts';

interface MainRecord {
  /** 95th percentiles, in milliseconds. */
  eventLoopDelay: number;
  frameInterval: number;
}

/** Reads what `recordMain.js` has recorded in the main process while `during` ran. */
export async function watchMain({ pet, screen }: Subject, during: () => Promise<unknown>): Promise<MainRecord> {
  const file = join(screen.userData, 'main-record');
  await rm(file, { force: true });
  process.kill(pet.pid, 'SIGUSR2');
  await during();
  process.kill(pet.pid, 'SIGUSR2');
  return JSON.parse(await until('the record of main', () => readFile(file, 'utf8').catch(() => null)));
}
