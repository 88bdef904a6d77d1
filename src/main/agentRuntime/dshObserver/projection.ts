/*
 * Translates raw session events into a phase for the pet and, for some, an event type and activity
 * for the desktop. `meaningOf` holds that translation for both the reporter and the projection
 * defined here. The projection folds events into a small state: `init` starts it, `apply` advances
 * it by sequence, and `view` and `schema` deal with states that come back from storage.
 */
import type { AgentActivity } from '../../../shared/agentRuntime.ts';
import { isCount, isNativePetPhase, type NativePetPhase } from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { AgentRuntimeEventType } from '../events.ts';

/** What an event of a session means: `phase` for the small pet, and `told`, if anything, for the desktop. */
interface Meaning {
  phase: NativePetPhase;
  told?: { type: AgentRuntimeEventType; activity: AgentActivity };
}

const asked: Meaning = { phase: 'needs_input', told: { type: 'approval.requested', activity: 'needs_input' } };
const decided: Meaning = { phase: 'working', told: { type: 'approval.resolved', activity: 'running' } };
const failed: Meaning = { phase: 'failed', told: { type: 'runtime.blocked', activity: 'blocked' } };
const cancelled: Meaning = { phase: 'cancelled', told: { type: 'turn.ended', activity: 'idle' } };

/**
 * The key type is `unknown`, so a raw `event.type` can be looked up without a check. A type that
 * is not listed has no meaning and is ignored by the callers.
 */
const meanings = new Map<unknown, Meaning>([
  ['user/message', { phase: 'received' }],
  ['turn/start', { phase: 'working', told: { type: 'turn.started', activity: 'running' } }],
  ['step/start', { phase: 'working' }],
  ['step/end', { phase: 'working' }],
  ['tool/call', { phase: 'tooling' }],
  ['tool/result', { phase: 'working' }],
  ['approval/asked', asked],
  ['approval/requested', asked],
  ['approval/decided', decided],
  ['approval/resolved', decided],
  ['llm/retry-started', { phase: 'recovering' }],
]);
const endings = new Map<unknown, Meaning>([
  ['completed', { phase: 'completed', told: { type: 'turn.ready', activity: 'ready' } }],
  ['blocked', failed],
  ['error', failed],
  ['max-tokens', failed],
]);

export function meaningOf(event: Record<string, unknown>): Meaning | undefined {
  if (event.type !== 'turn/end') return meanings.get(event.type);
  // How a turn ended stands in `data.reason.kind`. A missing or unlisted kind counts as cancelled,
  // so each 'turn/end' ends the work.
  return endings.get(asRecord(asRecord(event.data)?.reason)?.kind) ?? cancelled;
}

// ------------------------------------------------- what DeepSeek Harness keeps for us of each session

export const projectionKey = 'vantrel-native-pet-phase';

export interface ProjectedPhase {
  phase: NativePetPhase;
  sequence: number;
  updatedAtMillis: number;
}

/**
 * Sequence -1 lies below the first possible event, so one with `seq` 0 still applies. `init` and
 * `view` hand out this same object, so it must not be changed in place.
 */
const nothingYet: ProjectedPhase = { phase: 'idle', sequence: -1, updatedAtMillis: 0 };

export function isProjectedPhase(value: unknown): value is ProjectedPhase {
  const { phase, sequence, updatedAtMillis } = asRecord(value) ?? {};
  return isNativePetPhase(phase) && (sequence === -1 || isCount(sequence)) && isCount(updatedAtMillis);
}

/** DeepSeek Harness keeps these states on disk. An invalid one must not make its own work fail. */
const sound = (state: unknown) => (isProjectedPhase(state) ? state : nothingYet);

export const nativePetProjection = (now: () => number) => ({
  key: projectionKey,
  stateVersion: 1,
  schema: {
    parse(value: unknown): ProjectedPhase {
      if (isProjectedPhase(value)) return value;
      throw new Error('INVALID_VANTREL_NATIVE_PET_PROJECTION');
    },
  },
  init: () => nothingYet,
  /** Returns the same object, not an equal one, when nothing has changed. */
  apply(state: unknown, event: unknown): unknown {
    // `seq` and `time` are checked separately, the rest is what `meaningOf` reads.
    const { seq, time, ...rest } = asRecord(event) ?? {};
    const phase = meaningOf(rest)?.phase;
    // An old or repeated event leaves the state as it is: at sequence 7, `seq` 7 is ignored and 8
    // applies. An invalid state compares as -1, so the next meaningful event replaces it.
    if (!phase || !isCount(seq) || seq <= sound(state).sequence) return state;
    return { phase, sequence: seq, updatedAtMillis: isCount(time) ? time : now() };
  },
  view: sound,
});
