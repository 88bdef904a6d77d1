import type { ChatSendRequest } from '../../../../shared/channels/conversation.ts';
import type {
  ActiveRequestSummary,
  ChatSendResult,
  ConversationChange,
  ConversationEvent,
} from '../../../../shared/conversation.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import type { DesktopConversationGiven } from '../conversation/desktopConversation.ts';
import type { PetRepliesGiven } from './petReplies.ts';
import type { ReminderDeliveriesGiven } from './reminderDeliveries.ts';

type Api = DesktopConversationGiven['api'] & PetRepliesGiven['api'] & ReminderDeliveriesGiven['api'];

/** Stands in for the main process. Answers wait in `waiting` until the test lets them through; events may get lost. */
export class StandInMain {
  available = true;
  request: ActiveRequestSummary | null = null;
  reminders: ReminderDelivery[] = [];
  loses = false;
  #revision = 0;
  #requests = 0;
  readonly sent: ChatSendRequest[] = [];
  readonly dismissed: string[] = [];
  readonly waiting: (() => void)[] = [];
  readonly listeners: Record<string, (payload: never) => void> = {};

  readonly api: Api = {
    isConversationAvailable: () => this.#answer(() => this.available),
    getConversationSnapshot: () =>
      this.#answer(() => ({
        revision: this.#revision,
        mode: 'session',
        activeConversationId: null,
        draftConversationId: null,
        activeRequest: this.request && { ...this.request },
      })),
    sendConversation: (request) => {
      this.sent.push(request);
      return this.#answer((): ChatSendResult => this.begin('desktop'));
    },
    introduceConversation: () => this.#answer((): ChatSendResult => this.begin('desktop', 'introduction')),
    cancelConversation: () => this.#answer(() => this.end('request-cancelled')),
    dismissProactivePrompt: async (id) => this.dismissed.push(id) > 0,
    nextTapReply: () => this.#answer(() => null),
    listReminderDeliveries: () => this.#answer(() => ({ ok: true, items: [...this.reminders] })),
    completeReminderDelivery: ({ occurrenceId }) =>
      this.#answer(() => {
        this.reminders = this.reminders.filter((reminder) => reminder.occurrenceId !== occurrenceId);
        return { ok: true, status: 'completed' };
      }),
    snoozeReminderDelivery: () => Promise.reject(new Error()),
    cancelReminderDelivery: () => Promise.reject(new Error()),
    onConversationEvent: (listener) => this.#listen('event', listener),
    onConversationAvailabilityChanged: (listener) => this.#listen('availability', listener),
    onProactivePrompt: (listener) => this.#listen('prompt', listener),
    onReminderDeliveryEvent: (listener) => this.#listen('delivery', listener),
    onReminderEvent: (listener) => this.#listen('reminder', listener),
  };

  tell(name: string, payload: unknown): void {
    this.listeners[name]?.(payload as never);
  }

  begin(source: 'desktop' | 'wechat', kind: ActiveRequestSummary['kind'] = 'chat'): ChatSendResult {
    if (this.request || !this.available) return { ok: false, error: { code: 'CHAT_BUSY' } };
    this.#requests += 1;
    const id = `r${this.#requests}`;
    this.request = { id, conversationId: 'c', kind, source, phase: 'thinking', content: '' };
    this.#emit({ type: 'request-started', request: { ...this.request } });
    return { ok: true, requestId: id, conversationId: 'c' };
  }

  grow(delta: string): void {
    if (!this.request) return;
    this.request = { ...this.request, phase: 'streaming', content: this.request.content + delta };
    this.#emit({ type: 'request-chunk', requestId: this.request.id, delta });
  }

  end(type: 'request-completed' | 'request-cancelled' | 'request-failed'): boolean {
    if (!this.request) return false;
    const { id: requestId, content, kind } = this.request;
    this.request = null;
    this.#emit({ type, requestId, conversationId: 'c', kind, content, error: { code: 'CHAT_FAILED' } });
    return true;
  }

  noteSomething(): void {
    this.#emit({ type: 'history-changed' });
  }

  switch(available: boolean): void {
    if (available === this.available) return;
    this.available = available;
    this.request = null;
    this.#revision = 0;
    this.tell('availability', available);
  }

  #emit(change: ConversationChange): void {
    if (!this.available) return;
    this.#revision += 1;
    const event: ConversationEvent = { ...change, revision: this.#revision };
    if (!this.loses) this.tell('event', event);
  }

  #listen(name: string, listener: (payload: never) => void) {
    this.listeners[name] = listener;
    return () => {};
  }

  #answer<Answer>(ask: () => Answer): Promise<Answer> {
    const answer = ask();
    return new Promise((resolve) => this.waiting.push(() => resolve(answer)));
  }
}
