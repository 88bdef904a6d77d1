/*
 * Keeps what the choice of check-ins must remember between starts: the installation's seed, the
 * pack last used, the recent ids and the last type.
 */
import { z } from 'zod';
import { routineReminderTypes } from '../../../shared/proactive.ts';
import type { StateStore } from '../../base/stateFile.ts';
import { type ContentStateGiven, createSeed, openContentState } from '../base/contentState.ts';
import { count, installationSeed, instant, isDistinct, storedPackId } from '../base/fields.ts';
import { routineId } from './routinePack.ts';

/**
 * Bounds the list both in the schema and where the service adds to it, so the two cannot drift
 * apart.
 */
export const recentCheckIns = 12;

const routineState = z.strictObject({
  schemaVersion: z.literal(1),
  revision: count,
  updatedAt: instant,
  installationSeed,
  packId: storedPackId.nullable(),
  /** The last ones chosen, oldest first. */
  recentIds: z.array(routineId).max(recentCheckIns).refine(isDistinct, 'recentIds 不能重复'),
  lastReminderType: z.enum(routineReminderTypes).nullable(),
});

export type RoutineContentState = z.infer<typeof routineState>;
export type RoutineContentStateStore = StateStore<RoutineContentState>;

export const openRoutineState = (given: ContentStateGiven, seed = createSeed()): RoutineContentStateStore =>
  openContentState(given, {
    path: 'routine-reminders/state.json',
    schema: routineState,
    // `stamp` brings the revision and the time. Null and the empty list block nothing at the first
    // choice.
    begin: (stamp) => ({
      schemaVersion: 1,
      ...stamp,
      installationSeed: seed,
      packId: null,
      recentIds: [],
      lastReminderType: null,
    }),
  });
