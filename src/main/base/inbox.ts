import { chmodSync, mkdirSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import { Outbox, type OutboxOptions } from './outbox.ts';

const drainIntervalMs = 1000;

interface Happening {
  occurredAt: string;
  /** Counts the events of one writer. */
  sequence: number;
}

export interface InboxGiven<Event extends Happening>
  extends Omit<OutboxOptions<Event>, 'apply' | 'onApplied' | 'order'> {
  clock: Clock;
  /** Answers whether the event changed anything. */
  take: (event: Event) => boolean | Promise<boolean>;
  /** The event has changed something, whenever it happened. */
  onApplied?: (event: Event) => void;
  onNews: (event: Event) => void;
  /** All that had gathered is applied, and some of it has changed something. */
  onOldNews: () => void;
  /** After each look into the folders. */
  onLooked?: () => void;
}

/** Where the events of other programs arrive, who write on while the pet is away. */
export class Inbox<Event extends Happening> {
  readonly #given: InboxGiven<Event>;
  readonly #outbox: Outbox<Event>;
  /** What was written before is applied, but the pet does not act out all that happened since yesterday. */
  #oldNewsUntil: number;
  #hasOldNews = false;
  #running: Promise<void> | undefined;
  #end: Off = () => {};
  #isClosed = false;

  constructor(given: InboxGiven<Event>) {
    const { clock, take, onNews } = given;
    this.#given = given;
    this.#oldNewsUntil = clock.now();
    this.#outbox = new Outbox({
      ...given,
      order: ({ event: a, path }, { event: b, path: other }) =>
        Date.parse(a.occurredAt) - Date.parse(b.occurredAt) || a.sequence - b.sequence || (path < other ? -1 : 1),
      apply: ({ event }) => take(event),
      onApplied: ({ event, writtenAt }) => {
        given.onApplied?.(event);
        if (writtenAt < this.#oldNewsUntil) this.#hasOldNews = true;
        else onNews(event);
      },
    });
  }

  /** Completes when all that had gathered is applied: half of it would tell of an old state. */
  async open(): Promise<void> {
    const [own = ''] = this.#given.folders;
    mkdirSync(own, { recursive: true, mode: 0o700 });
    chmodSync(own, 0o700);
    do await this.#drain();
    while (!this.#isClosed && this.#oldNewsUntil !== Number.NEGATIVE_INFINITY);
    if (!this.#isClosed) this.#end = this.#given.clock.every(drainIntervalMs, () => void this.#drain());
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.#end();
    await this.#running;
  }

  /** One pass at a time. */
  #drain(): Promise<void> {
    this.#running ??= this.#pass().finally(() => {
      this.#running = undefined;
    });
    return this.#running;
  }

  async #pass(): Promise<void> {
    const hasMore = await this.#outbox.pass();
    if (!hasMore) {
      // From here on nothing can be old, whatever the clocks say.
      this.#oldNewsUntil = Number.NEGATIVE_INFINITY;
      if (this.#hasOldNews) this.#given.onOldNews();
      this.#hasOldNews = false;
    }
    this.#given.onLooked?.();
  }
}
