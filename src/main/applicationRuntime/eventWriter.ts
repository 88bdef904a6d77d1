/** Runs inside the user's applications, on whatever version of Node they have, so it uses nothing but Node. */

import { randomBytes, randomUUID } from 'node:crypto';
import { open, readdir, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import type { Environment } from '../base/userEnvironment.ts';
import type { ApplicationRuntimeEvent } from './events.ts';
import { type ApplicationEventType, applicationOutboxFileName, outcomeOf } from './eventTypes.ts';

/** Hidden pages get their timers only once a minute, and the pet calls an instance stale after 75 seconds. */
const heartbeatIntervalMs = 30_000;
/** No more events are written while so many wait, since the pet may be off for weeks. */
const waitingLimit = 200;

export const newEventId = (): string => randomBytes(16).toString('hex');

/** Folder from which the pet reads the events of all applications. A test run has its own. */
export const applicationOutbox = (home: string, environment: Environment = {}) =>
  environment.VANTREL_APPLICATION_RUNTIME_OUTBOX || join(home, '.vantrel-pal/application-runtime-outbox');

/** Resolves to false when too many events wait. Rejects when there is no outbox. */
export async function publishEvent(outbox: string, event: ApplicationRuntimeEvent): Promise<boolean> {
  const names = await readdir(outbox);
  if (names.filter((name) => applicationOutboxFileName.test(name)).length >= waitingLimit) return false;
  const temporary = join(outbox, `.vantrel-${randomUUID()}.tmp`);
  try {
    const file = await open(temporary, 'wx', 0o600);
    try {
      await file.writeFile(`${JSON.stringify(event)}\n`);
      // The application's umask may have removed permissions.
      if (process.platform !== 'win32') await file.chmod(0o600);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, join(outbox, `event-${event.eventId}.json`));
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  return true;
}

export interface EventWriterGiven {
  /** The installation id stays the same over updates of the package. */
  source: Omit<ApplicationRuntimeEvent['source'], 'instanceId'>;
  outbox?: string;
  clock?: Clock;
}

/**
 * Tells the pet what happens in one running application. It never disturbs the application: it does not throw, and does
 * nothing where no pet was ever installed.
 */
export class EventWriter {
  readonly #source: ApplicationRuntimeEvent['source'];
  readonly #outbox: string;
  readonly #clock: Clock;
  readonly #runtimeSession = newEventId();
  readonly #queue = new SerialQueue();
  #sequence = 0;
  #stopHeart: Off | undefined;

  constructor({ source, outbox = applicationOutbox(homedir(), process.env), clock = systemClock }: EventWriterGiven) {
    this.#source = { ...source, instanceId: newEventId() };
    this.#outbox = outbox;
    this.#clock = clock;
  }

  start(): void {
    this.report('runtime.connected');
    this.#stopHeart ??= this.#clock.every(heartbeatIntervalMs, () => this.report('runtime.heartbeat'));
  }

  /** The start and the end of something share a `sessionId`, which comes from `newEventId`. */
  report(type: ApplicationEventType, sessionId = this.#runtimeSession): void {
    this.#sequence += 1;
    const event: ApplicationRuntimeEvent = {
      schemaVersion: 1,
      eventId: newEventId(),
      semanticKey: newEventId(),
      source: this.#source,
      session: { sessionId },
      sequence: this.#sequence,
      occurredAt: new Date(this.#clock.now()).toISOString(),
      type,
      outcome: outcomeOf(type),
    };
    this.#queue.run(() => publishEvent(this.#outbox, event)).catch(() => {});
  }

  /** Resolves when all events are written. */
  async end(): Promise<void> {
    this.#stopHeart?.();
    this.#stopHeart = undefined;
    this.report('runtime.disconnected');
    await this.#queue.run(() => {});
  }
}
