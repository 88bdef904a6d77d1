/*
 * Receives session events, updates the PhaseDirector with their phase and writes some of them as
 * JSON files into the outbox. `tellEvent` and `tellRuntime` both draw a number from
 * `#nextSequence`, derive a semantic key and end in `#write`. Numbers, phases and activity are
 * settled before the first `await`, so calls that overlap still count in the order in which they
 * were made.
 */
import { randomUUID } from 'node:crypto';
import { chmod, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentActivity, AgentRuntimeEventIntegration } from '../../../shared/agentRuntime.ts';
import { dshPluginName, isCount } from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { AgentRuntimeEventType } from '../events.ts';
import { deriveOpaqueId } from '../opaqueIds.ts';
import { limitWaitingEvents } from '../waitingEvents.ts';
import type { PhaseDirector } from './phases.ts';
import { isProjectedPhase, meaningOf } from './projection.ts';

/**
 * Goes through `String`, so the number 7 and the text '7' give the same id.
 */
export const opaqueSessionId = (sessionId: unknown): string => deriveOpaqueId('dsh', String(sessionId));

export interface ReporterGiven {
  outbox: string;
  integration: AgentRuntimeEventIntegration;
  phases: PhaseDirector;
  now: () => number;
}

/** Writes events for the desktop pet. They contain types, times and hashed ids, no content. */
export class Reporter {
  readonly installationId = deriveOpaqueId('dsh-installation', dshPluginName);
  /**
   * The random part makes this differ for each Reporter, even if a process id is used again.
   */
  readonly instanceId = deriveOpaqueId('dsh-instance', String(process.pid), randomUUID());
  readonly #given: ReporterGiven;
  readonly #sequences = new Map<string, number>();
  #activity: AgentActivity = 'idle';

  constructor(given: ReporterGiven) {
    this.#given = given;
  }

  get activity(): AgentActivity {
    return this.#activity;
  }

  /** Only the writing is asynchronous, so that events count in their order. */
  async tellEvent(session: unknown, given: unknown, projected: unknown): Promise<void> {
    const event = asRecord(given) ?? {};
    const meaning = meaningOf(event);
    // Returns before a number is drawn, so events without a meaning leave no gap in the local
    // count.
    if (!meaning) return;
    const { id, sessionId: otherId } = asRecord(session) ?? {};
    const sessionId = opaqueSessionId(id ?? otherId ?? 'default');
    const { seq } = event;
    const sequence = this.#nextSequence(sessionId, seq);

    const { phases, now } = this.#given;
    // Times ahead of the clock are cut to now, and unusable ones become now.
    const past = (time: unknown) => (isCount(time) ? Math.min(time, now()) : now());
    // A stored projection that is level with this event or ahead of it wins: at projected sequence
    // 7 and event 5, the phase of 7 is taken. A projection that lags behind is passed over for the
    // event's own meaning.
    if (isProjectedPhase(projected) && projected.sequence >= sequence) {
      phases.update(sessionId, projected.phase, projected.sequence, past(projected.updatedAtMillis));
    } else phases.update(sessionId, meaning.phase, sequence, past(event.time));

    if (!meaning.told) return;
    const { type, activity } = meaning.told;
    // Set before writing, so `activity` is current even if the write fails.
    this.#activity = activity;
    // `??` keeps a turn numbered 0. Only null and undefined mean that there is none.
    const turn = asRecord(event.data)?.turn ?? event.turn ?? null;
    const turnId = turn === null ? null : deriveOpaqueId('dsh-turn', sessionId, String(turn));
    const isOncePerTurn = turnId !== null && !type.startsWith('approval.');
    // Chooses what makes the event recognisable. With `seq` 12 it is 'event-seq:12'. Without one,
    // the turn suffices for types that occur once in it, while approvals can recur within a turn
    // and need the local number.
    const happening = isCount(seq) ? `event-seq:${seq}` : isOncePerTurn ? `turn:${turnId}` : `local-seq:${sequence}`;
    const semanticKey = deriveOpaqueId('dsh-semantic', sessionId, happening, type);
    await this.#write({ sessionId, turnId, sequence, type, semanticKey });
  }

  /** The key contains the instance, so that each start of DeepSeek Harness counts as a new event. */
  async tellRuntime(type: AgentRuntimeEventType): Promise<void> {
    const sessionId = opaqueSessionId('runtime');
    const sequence = this.#nextSequence(sessionId, undefined);
    const semanticKey = deriveOpaqueId('dsh-semantic', sessionId, this.instanceId, String(sequence), type);
    await this.#write({ sessionId, turnId: null, sequence, type, semanticKey });
  }

  #nextSequence(sessionId: string, told: unknown): number {
    // Local numbers continue after the last one told: after 8 comes 9. A session without any
    // starts at 1.
    const sequence = isCount(told) ? told : (this.#sequences.get(sessionId) ?? 0) + 1;
    this.#sequences.set(sessionId, sequence);
    return sequence;
  }

  async #write(given: {
    sessionId: string;
    turnId: string | null;
    sequence: number;
    type: AgentRuntimeEventType;
    semanticKey: string;
  }): Promise<void> {
    const { sessionId, turnId, sequence, type, semanticKey } = given;
    const { outbox, integration, now } = this.#given;
    const eventId = `dsh:${sessionId}:${sequence}:${randomUUID()}`;
    const record = {
      schemaVersion: 3,
      eventId,
      semanticKey,
      source: {
        provider: 'deepseek',
        runtime: 'dsh',
        surface: 'dsh_web',
        surfaceConfidence: 'verified',
        installationId: this.installationId,
        instanceId: this.instanceId,
      },
      integration,
      session: { sessionId, turnId, parentSessionId: null },
      sequence,
      occurredAt: new Date(now()).toISOString(),
      type,
    };
    await mkdir(outbox, { recursive: true, mode: 0o700 });
    // `mkdir` sets the mode only on directories that it creates, so an existing outbox needs this.
    await chmod(outbox, 0o700);
    // Windows allows no colon in a file name.
    const name = process.platform === 'win32' ? eventId.replaceAll(':', '_') : eventId;
    const path = join(outbox, `${name}.json`);
    try {
      // Written under another name and then renamed within the directory, so a reader of the
      // `.json` files does not meet half a record.
      await writeFile(`${path}.tmp`, JSON.stringify(record), { mode: 0o600 });
      await chmod(`${path}.tmp`, 0o600);
      await rename(`${path}.tmp`, path);
    } catch (error) {
      // Removes the partial file, if there is one, and still reports the original failure.
      await rm(`${path}.tmp`, { force: true });
      throw error;
    }
    limitWaitingEvents(outbox);
  }
}
