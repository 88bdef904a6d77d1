import type { PetApi } from '../../../shared/channels/pages.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { ConversationEvent, ConversationSnapshot } from '../../../shared/conversation.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import { MainValue } from './mainValue.ts';

interface Surroundings {
  api: Pick<PetApi, 'getConversationSnapshot' | 'onConversationEvent'>;
  clock: Clock;
  /** With the event that led here, or none when main was asked: then events may have been missed. */
  hear(snapshot: ConversationSnapshot, event: ConversationEvent | null): void;
  /** Main cannot tell. It is asked again. */
  miss(): void;
}

/** What goes on in the chat, event by event; whenever one was missed main is asked for the whole. */
export class ConversationFeed {
  readonly #around: Surroundings;
  readonly #read: MainValue<ConversationSnapshot>;
  #snapshot: ConversationSnapshot | null = null;
  /** The events since main was asked, which its answer may not know. */
  #heard: ConversationEvent[] | null = null;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#read = new MainValue({ ask: around.api.getConversationSnapshot }, around.clock);
  }

  start(): Off {
    this.#snapshot = null;
    this.#heard = [];
    return together(
      this.#around.api.onConversationEvent((event) => this.#hear(event)),
      this.#read.onChange(() => {
        if (!this.#read.state) this.#around.miss();
      }),
      this.#read.follow((snapshot) => this.#renew(snapshot)),
    );
  }

  /** Answers whether main could tell. */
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
    this.#around.hear(snapshot, event);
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
