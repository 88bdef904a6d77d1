/** Runs inside the user's applications, on whatever Node they have: it needs nothing but that. */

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

/** Browsers slow the timers of hidden pages down to one a minute, and after 75 seconds nobody counts as there. */
const heartbeatIntervalMs = 30_000;
/** The pet may be away for weeks. */
const waitingLimit = 200;

export const newEventId = (): string => randomBytes(16).toString('hex');

/** Where the events of all applications arrive. A test run has a folder of its own. */
export const applicationOutbox = (home: string, environment: Environment = {}) =>
  environment.VANTREL_APPLICATION_RUNTIME_OUTBOX || join(home, '.vantrel-pal/application-runtime-outbox');

/** Answers whether there was room for it. Fails where there is no outbox. */
export async function publishEvent(outbox: string, event: ApplicationRuntimeEvent): Promise<boolean> {
  const names = await readdir(outbox);
  if (names.filter((name) => applicationOutboxFileName.test(name)).length >= waitingLimit) return false;
  const temporary = join(outbox, `.vantrel-${randomUUID()}.tmp`);
  try {
    const file = await open(temporary, 'wx', 0o600);
    try {
      await file.writeFile(`${JSON.stringify(event)}\n`);
      // Whatever the host takes away from new files.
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
  /** The installation id stays over updates of the package. */
  source: Omit<ApplicationRuntimeEvent['source'], 'instanceId'>;
  outbox?: string;
  clock?: Clock;
}

/**
 * Tells the pet what happens in one running application. It never disturbs its host: nothing here fails, and where no pet
 * was ever installed, nothing happens.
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

  /** `sessionId` is what a beginning and its end have in common, from `newEventId`. */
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

  /** Completes when all is written. */
  async end(): Promise<void> {
    this.#stopHeart?.();
    this.#stopHeart = undefined;
    this.report('runtime.disconnected');
    await this.#queue.run(() => {});
  }
}
