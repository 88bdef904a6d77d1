import { chmodSync, mkdirSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import { Outbox, type OutboxGiven } from './outbox.ts';

const drainIntervalMs = 1000;

interface Happening {
  occurredAt: string;
  /** Counts the events of one writer. */
  sequence: number;
}

export interface InboxGiven<Event extends Happening> extends Omit<OutboxGiven<Event>, 'apply' | 'onApplied' | 'order'> {
  clock: Clock;
  /** Returns whether the event changed anything. */
  take: (event: Event) => boolean | Promise<boolean>;
  /** Called for every event that changed something, also for old ones. */
  onApplied?: (event: Event) => void;
  onNews: (event: Event) => void;
  /** Called once when the events from before the start are applied, if any of them changed something. */
  onOldNews: () => void;
  /** Called after each pass over the folders. */
  onLooked?: () => void;
}

/** Takes in the events that other programs write to files, also while the pet is not running. */
export class Inbox<Event extends Happening> {
  readonly #given: InboxGiven<Event>;
  readonly #outbox: Outbox<Event>;
  /** Events written before this time are applied without `onNews`: the pet does not act out what it missed. */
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

  /** Resolves when all waiting events are applied. With only some of them the state would be outdated. */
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
      // From here on every event is new, even when the clocks of disk and system disagree.
      this.#oldNewsUntil = Number.NEGATIVE_INFINITY;
      if (this.#hasOldNews) this.#given.onOldNews();
      this.#hasOldNews = false;
    }
    this.#given.onLooked?.();
  }
}
