import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { z } from 'zod';
import type { Clock } from '../../../shared/clock.ts';
import type { Disk } from '../../base/disk.ts';
import type { Log } from '../../base/log.ts';
import { type Stamp, StateFile, StateStore } from '../../base/stateFile.ts';
import { toZonedParts } from '../../base/zonedTime.ts';

/** What the state files of all families need. */
export interface ContentStateGiven {
  userDataDirectory: string;
  clock: Pick<Clock, 'now'>;
  log: Log;
  disk?: Disk;
}

/** Never throws: an unreadable file is renamed, and its backup or a fresh state is used. */
export function openContentState<State extends Stamp>(
  { userDataDirectory, clock, log, disk }: ContentStateGiven,
  family: { path: string; schema: z.ZodType<State>; begin: (stamp: Stamp) => State },
): StateStore<State> {
  const { path, schema, begin } = family;
  const file = new StateFile({
    path: join(userDataDirectory, 'content', path),
    parse: (text) => schema.parse(JSON.parse(text)),
    format: (state) => `${JSON.stringify(state, null, 2)}\n`,
    folder: 'close',
    report: (trouble, error) => log.logError('companionContent.stateFile', error, { path, trouble }),
    clock,
    disk,
  });
  const updatedAt = new Date(clock.now()).toISOString();
  return new StateStore({ file, clock, state: file.load()?.content ?? begin({ revision: 0, updatedAt }) });
}

/** Gives each installation an order of its own. */
export const createSeed = () => randomBytes(16).toString('hex');

/** The user's own date: the machine may be in another zone than when the program was started. */
export interface Calendar {
  clock: Pick<Clock, 'now'>;
  getTimeZone(): string;
}

export const dateOf = (instant: number, { getTimeZone }: Calendar) => toZonedParts(instant, getTimeZone()).date;
