import type { PetApi } from '../../../shared/channels/pages.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { ConversationEvent, ConversationSnapshot } from '../../../shared/conversation.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import { MainValue } from './mainValue.ts';

interface ConversationFeedGiven {
  api: Pick<PetApi, 'getConversationSnapshot' | 'onConversationEvent'>;
  clock: Clock;
  /** `event` is null after the whole state was read anew: events may have been missed. */
  hear(snapshot: ConversationSnapshot, event: ConversationEvent | null): void;
  /** Reading the state failed. It is retried. */
  miss(): void;
}

/** Applies the chat's events to the last known state, and reads the whole state when one was missed. */
export class ConversationFeed {
  readonly #given: ConversationFeedGiven;
  readonly #read: MainValue<ConversationSnapshot>;
  #snapshot: ConversationSnapshot | null = null;
  /** Events that arrive while the state is read, since it may not contain them. Null at other times. */
  #heard: ConversationEvent[] | null = null;

  constructor(given: ConversationFeedGiven) {
    this.#given = given;
    this.#read = new MainValue({ ask: given.api.getConversationSnapshot }, given.clock);
  }

  start(): Off {
    this.#snapshot = null;
    this.#heard = [];
    return together(
      this.#given.api.onConversationEvent((event) => this.#hear(event)),
      this.#read.onChange(() => {
        if (!this.#read.state) this.#given.miss();
      }),
      this.#read.follow((snapshot) => this.#renew(snapshot)),
    );
  }

  /** Reads the state; false when that failed. */
  async ask(): Promise<boolean> {
    this.#heard ??= [];
    await this.#read.ask();
    return this.#read.state !== null;
  }

  #hear(event: ConversationEvent): void {
    this.#heard?.push(event);
    if (event.revision - 1 === this.#snapshot?.revision) this.#tell(withEvent(this.#snapshot, event), event);
    else if (!this.#heard) void this.ask();
  }

  #renew(snapshot: ConversationSnapshot): void {
    const heard = this.#heard ?? [];
    this.#heard = null;
    const told = this.#snapshot?.revision ?? 0;
    const isKnown = ({ revision }: ConversationEvent) => revision > snapshot.revision && revision <= told;
    const newest = heard.filter(isKnown).reduce(withEvent, snapshot);
    this.#tell(newest, null);
    for (const event of heard) if (event.revision > newest.revision) this.#hear(event);
  }

  #tell(snapshot: ConversationSnapshot, event: ConversationEvent | null): void {
    this.#snapshot = snapshot;
    this.#given.hear(snapshot, event);
  }
}

function withEvent(before: ConversationSnapshot, event: ConversationEvent): ConversationSnapshot {
  const snapshot = { ...before, revision: event.revision };
  const request = before.activeRequest;
  switch (event.type) {
    case 'history-changed':
      return snapshot;
    case 'mode-changed':
      return { ...snapshot, mode: event.mode };
    case 'active-conversation-changed':
      return { ...snapshot, activeConversationId: event.conversationId };
    case 'request-started':
      return { ...snapshot, activeRequest: event.request };
    case 'request-chunk':
      if (request?.id !== event.requestId) return snapshot;
      return { ...snapshot, activeRequest: { ...request, phase: 'streaming', content: request.content + event.delta } };
    default:
      return { ...snapshot, activeRequest: null };
  }
}
