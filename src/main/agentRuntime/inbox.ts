import { chmodSync, mkdirSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import { Outbox } from '../base/outbox.ts';
import { type AgentRuntimeEvent, AgentRuntimeEventSchema } from './events.ts';

const agentDrainIntervalMs = 1000;
const agentOutboxFileNamePattern = /^[\w.:-]+\.json$/;

/** Where the agents' events arrive. They write on while the pet is away. */
export class AgentInbox {
  readonly #folder: string;
  readonly #clock: Clock;
  readonly #outbox: Outbox<AgentRuntimeEvent>;
  readonly #onOldNews: () => void;
  /** What was written before is applied, but the pet does not act out all that happened since yesterday. */
  #oldNewsUntil: number;
  #hasOldNews = false;
  #running: Promise<void> | undefined;
  #end: Off = () => {};
  #isClosed = false;

  constructor(given: {
    folder: string;
    clock: Clock;
    /** Answers whether the event changed anything. */
    take: (event: AgentRuntimeEvent) => boolean | Promise<boolean>;
    /** The state has changed and is to be written. */
    save: () => void;
    onNews: (event: AgentRuntimeEvent) => void;
    /** All that had gathered is applied, and some of it has changed something. */
    onOldNews: () => void;
  }) {
    const { folder, clock, take, save, onNews, onOldNews } = given;
    this.#folder = folder;
    this.#clock = clock;
    this.#onOldNews = onOldNews;
    this.#oldNewsUntil = clock.now();
    this.#outbox = new Outbox({
      folders: [folder],
      names: agentOutboxFileNamePattern,
      parse: (record) => AgentRuntimeEventSchema.parse(record),
      order: ({ event: a }, { event: b }) =>
        Date.parse(a.occurredAt) - Date.parse(b.occurredAt) || a.sequence - b.sequence,
      apply: ({ event }) => take(event),
      onPassed: save,
      onApplied: ({ event, writtenAt }) => {
        if (writtenAt < this.#oldNewsUntil) this.#hasOldNews = true;
        else onNews(event);
      },
    });
  }

  /** Completes when the first events are applied. */
  async open(): Promise<void> {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    chmodSync(this.#folder, 0o700);
    await this.#drain();
    if (!this.#isClosed) this.#end = this.#clock.every(agentDrainIntervalMs, () => void this.#drain());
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
    if (hasMore) return;
    // From here on nothing can be old, whatever the clocks say.
    this.#oldNewsUntil = Number.NEGATIVE_INFINITY;
    if (this.#hasOldNews) this.#onOldNews();
    this.#hasOldNews = false;
  }
}
