import {
  countedAs,
  type NativePetPhase,
  type NativePetPhaseSnapshot,
  type NativePetTransition,
  nativePetSnapshotSchemaVersion,
  sessionsAtOnce,
} from '../../../shared/dshBridge.ts';
import { deriveOpaqueId } from '../opaqueIds.ts';

const sessionLifeMs = 30 * 60_000;
/** A working session without events for so long counts as idle. */
const staleWorkMs = 15 * 60_000;
const transitionLifeMs = 60_000;
/** Phases of work that follow each other faster than this are shown as one. */
const mergeMs = 600;
export const transitionLimit = 8;

const passing: readonly NativePetPhase[] = ['working', 'tooling', 'recovering'];

interface Session {
  phase: NativePetPhase;
  /** -1 while only a page has reported the session. */
  sequence: number;
  at: number;
}

interface Transition extends Omit<NativePetTransition, 'occurredAt'> {
  session: string;
  at: number;
}

const iso = (at: number) => new Date(at).toISOString();

/** Tracks the phase of each session for the small pet in the page. */
export class PhaseDirector {
  readonly #sessions = new Map<string, Session>();
  /** The page shows them one after the other, oldest first. */
  #transitions: Transition[] = [];

  update(id: string, phase: NativePetPhase, sequence: number, at: number): void {
    const known = this.#sessions.get(id);
    if (known && known.sequence >= sequence) return;
    this.#set(id, { phase, sequence, at });
    if (known?.phase === phase) return;
    const name = deriveOpaqueId('dsh-native-pet-transition', id, String(sequence), phase).slice(0, 24);
    const last = this.#transitions.at(-1);
    const isOneChange =
      last?.session === id && passing.includes(last.phase) && passing.includes(phase) && at - last.at <= mergeMs;
    if (isOneChange) this.#transitions.pop();
    this.#transitions.push({ id: name, kind: 'phase_changed', phase, session: id, at });
    this.#transitions = this.#transitions.slice(-transitionLimit);
  }

  /** Takes a page's report of a session, which counts until DeepSeek Harness sends an event of it. */
  hydrate(id: string, phase: NativePetPhase, at: number): void {
    if ((this.#sessions.get(id)?.sequence ?? -1) === -1) this.#set(id, { phase, sequence: -1, at });
  }

  /** Drops transitions that a page has shown. */
  acknowledge(transitionIds: readonly string[]): void {
    this.#transitions = this.#transitions.filter(({ id }) => !transitionIds.includes(id));
  }

  snapshot(foregroundId: string | null, now: number): NativePetPhaseSnapshot {
    this.#prune(now);
    while (this.#transitions[0] && now - this.#transitions[0].at >= transitionLifeMs) this.#transitions.shift();
    const verified = foregroundId !== null && this.#sessions.has(foregroundId);
    const id = verified ? foregroundId : this.#byAge().at(-1)?.[0];
    const session = id === undefined ? undefined : this.#sessions.get(id);
    const summary = { running: 0, needsInput: 0, ready: 0, blocked: 0 };
    for (const one of this.#sessions.values()) {
      const count = countedAs[effectivePhase(one, now)];
      if (count) summary[count] += 1;
    }
    const transition = this.#transitions.find((one) => id === undefined || one.session === id);
    return {
      schemaVersion: nativePetSnapshotSchemaVersion,
      foreground:
        id !== undefined && session
          ? {
              sessionKey: id.slice(-4).toUpperCase(),
              phase: effectivePhase(session, now),
              confidence: verified ? 'verified' : 'derived',
              updatedAt: iso(session.at),
            }
          : null,
      summary,
      transition: transition
        ? { id: transition.id, kind: transition.kind, phase: transition.phase, occurredAt: iso(transition.at) }
        : null,
    };
  }

  #set(id: string, session: Session): void {
    this.#sessions.delete(id);
    this.#sessions.set(id, session);
  }

  /** Oldest first. Of two with the same time, the one that was updated last is the younger. */
  #byAge(): [string, Session][] {
    return [...this.#sessions].sort(([, a], [, b]) => a.at - b.at);
  }

  #prune(now: number): void {
    for (const [id, { at }] of this.#sessions) if (now - at >= sessionLifeMs) this.#sessions.delete(id);
    for (const [id] of this.#byAge().slice(0, -sessionsAtOnce)) this.#sessions.delete(id);
  }
}

function effectivePhase({ phase, at }: Session, now: number): NativePetPhase {
  return countedAs[phase] === 'running' && now - at >= staleWorkMs ? 'idle' : phase;
}
