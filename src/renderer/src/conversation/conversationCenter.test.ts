import fc from 'fast-check';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import type {
  ActiveRequestSummary,
  ConversationChange,
  ConversationEvent,
  ConversationListItem,
  ConversationMessage,
  ConversationSnapshot,
  HistoryStorageStatus,
} from '../../../shared/conversation.ts';
import { ConversationCenter, type ConversationCenterApi } from './conversationCenter.ts';

const conversationsInPage = 50;
const messagesInPage = 4;

const message = (talk: string, ordinal: number, content = '', status: ConversationMessage['status'] = 'complete') =>
  ({
    id: `${talk} ${ordinal}`,
    ordinal,
    role: ordinal % 2 ? 'user' : 'assistant',
    status,
    content,
  }) as ConversationMessage;

/** A stand-in for main. Calls and events wait in queues until the test delivers them with `work` and `hear`. */
class StandInMain {
  isRunning = true;
  readonly history = new Map<string, ConversationMessage[]>();
  readonly #calls: (() => void)[] = [];
  readonly #news: { isEvent: boolean; arrive(): void }[] = [];
  #tell: (event: ConversationEvent) => void = () => {};
  #revision = 3;
  #request: (ActiveRequestSummary & { conversationId: string }) | null = null;

  readonly api = {
    getConversationSnapshot: () => this.#answer(() => this.snapshot),
    getConversationStorageStatus: () => this.#answer(() => ({ mode: 'session' }) as HistoryStorageStatus),
    listConversations: ({ cursor = '0' } = {}) =>
      this.#answer(() => {
        const end = Number(cursor) + conversationsInPage;
        return { items: this.list.slice(Number(cursor), end), nextCursor: end < this.list.length ? `${end}` : null };
      }),
    getConversationMessages: ({ conversationId, beforeOrdinal = Number.POSITIVE_INFINITY }) =>
      this.#answer(() => {
        const found = this.history.get(conversationId)?.filter(({ ordinal }) => ordinal < beforeOrdinal);
        if (!found) throw new Error('not-found');
        const items = found.slice(-messagesInPage);
        return { items, nextBeforeOrdinal: found.length > messagesInPage ? (items[0]?.ordinal ?? null) : null };
      }),
    onConversationEvent: (listener) => {
      this.#tell = listener;
      return () => {};
    },
  } as Partial<ConversationCenterApi> as ConversationCenterApi;

  constructor() {
    for (let index = 0; index < conversationsInPage + 9; index++) {
      const talk = `talk ${index}`;
      const messages = Array.from({ length: 6 }, (_, before) => message(talk, before + 1));
      this.history.set(talk, messages);
    }
  }

  get list(): ConversationListItem[] {
    const newestFirst = [...this.history].reverse();
    return newestFirst.map(([id, { length }]) => ({ id, messageCount: length }) as ConversationListItem);
  }

  get snapshot(): ConversationSnapshot {
    const activeConversationId = this.list[0]?.id ?? null;
    const facts = { mode: 'session', activeConversationId, draftConversationId: null } as const;
    return { revision: this.#revision, activeRequest: this.#request, ...facts };
  }

  /** Starts a chat request, as from another window. */
  ask(conversationId: string): void {
    if (this.#request) return;
    const before = this.history.get(conversationId) ?? [];
    const question = message(conversationId, before.length + 1);
    const reply = message(conversationId, before.length + 2, '', 'pending');
    this.history.delete(conversationId);
    this.history.set(conversationId, [...before, question, reply]);
    this.#request = { id: reply.id, conversationId, kind: 'chat', source: 'desktop', phase: 'thinking', content: '' };
    this.#push({ type: 'active-conversation-changed', conversationId });
    this.#push({ type: 'request-started', request: this.#request });
  }

  grow(): void {
    if (!this.#request) return;
    const delta = `${this.#revision} `;
    this.#request = { ...this.#request, phase: 'streaming', content: this.#request.content + delta };
    this.#push({ type: 'request-chunk', requestId: this.#request.id, delta });
  }

  end(): void {
    if (!this.#request) return;
    const { id: requestId, conversationId, kind, content } = this.#request;
    const messages = this.history.get(conversationId)!;
    messages.splice(-1, 1, message(conversationId, messages.length, content));
    this.#request = null;
    this.#push({ type: 'request-completed', requestId, conversationId, kind, content });
  }

  forget(conversationId: string): void {
    if (this.#request?.conversationId !== conversationId) this.history.delete(conversationId);
    this.#push({ type: 'history-changed' });
  }

  work(): void {
    this.#calls.shift()?.();
  }

  async hear(): Promise<void> {
    this.#news.shift()?.arrive();
    for (let turn = 0; turn < 10; turn++) await Promise.resolve();
  }

  /** Delivers waiting events before waiting answers. */
  overtake(): void {
    this.#news.sort((one, other) => Number(other.isEvent) - Number(one.isEvent));
  }

  /** Drops waiting events. */
  lose(): void {
    const answers = this.#news.filter(({ isEvent }) => !isEvent);
    this.#news.splice(0, Number.POSITIVE_INFINITY, ...answers);
  }

  async settle(): Promise<void> {
    while (this.#calls.length || this.#news.length) {
      this.work();
      await this.hear();
    }
  }

  #push(change: ConversationChange): void {
    this.#revision += 1;
    const event = { ...change, revision: this.#revision };
    this.#news.push({ isEvent: true, arrive: () => this.#tell(event) });
  }

  #answer<Answer>(find: () => Answer): Promise<Answer> {
    return new Promise((resolve, reject) => {
      this.#calls.push(() => {
        try {
          if (!this.isRunning) throw new Error('not running');
          const answer = structuredClone(find());
          this.#news.push({ isEvent: false, arrive: () => resolve(answer) });
        } catch {
          this.#news.push({ isEvent: false, arrive: reject });
        }
      });
    });
  }
}

const inMain = ['work', 'work', 'hear', 'hear', 'settle', 'overtake', 'lose', 'ask', 'grow', 'grow', 'end', 'forget'];
const byReader = ['select', 'earlier', 'more'];
const talk = fc.constantFrom(0, conversationsInPage - 1, conversationsInPage, conversationsInPage + 10);
const story = fc.array(fc.tuple(fc.constantFrom(...inMain, ...byReader), talk), { maxLength: 60 });

const tell = (steps: string): [[string, number][]] => [
  steps.split(' ').map((step) => {
    const [name = '', talk = 0] = step.split(':');
    return [name, Number(talk)];
  }),
];
const examples = [
  // A chunk of the reply arrives before the older snapshot.
  tell('ask settle forget:49 hear work work hear hear work grow overtake'),
  // More new messages than one page holds.
  tell('ask settle end ask end ask end ask end'),
  // Another conversation is selected before the first one has loaded.
  tell('settle select:49 select:0'),
];

test('whatever happens in whatever order, the window shows what main knows, and nobody is led away while reading', async () => {
  await fc.assert(
    fc.asyncProperty(story, async (steps) => {
      const main = new StandInMain();
      const center = new ConversationCenter({ api: main.api, clock: new ManualClock(0) });
      center.start();
      let chosen: string | undefined;
      const take: Record<string, (talk: number) => unknown> = {
        work: () => main.work(),
        hear: () => main.hear(),
        settle: () => main.settle(),
        overtake: () => main.overtake(),
        lose: () => main.lose(),
        ask: (index) => main.ask(`talk ${index}`),
        grow: () => main.grow(),
        end: () => main.end(),
        forget: (index) => main.forget(`talk ${index}`),
        select(index) {
          chosen = center.state.conversations[index]?.id ?? chosen;
          if (chosen) void center.selectConversation(chosen);
        },
        earlier: () => void center.loadEarlierMessages(),
        more: () => void center.loadMoreConversations(),
      };
      for (const [step, index] of steps) await take[step]?.(index);
      // The gap is noticed with the next event.
      const hasLost = steps.some(([step]) => step === 'lose');
      if (hasLost) {
        main.ask('talk 0');
        main.grow();
      }
      await main.settle();
      expect(center.state.snapshot?.activeRequest).toEqual(main.snapshot.activeRequest);
      if (hasLost) main.forget('nothing');
      await main.settle();

      const { loading, error, snapshot, conversations, viewedConversationId: viewed, messages } = center.state;
      expect({ loading, error, snapshot }).toEqual({ loading: false, error: null, snapshot: main.snapshot });
      expect(conversations).toEqual(main.list.slice(0, Math.max(conversations.length, conversationsInPage)));
      if (chosen && main.history.has(chosen)) expect(viewed).toBe(chosen);
      const stored = main.history.get(viewed ?? '') ?? [];
      expect(messages).toEqual(stored.slice(-Math.max(messages.length, messagesInPage)));
    }),
    { numRuns: 1000, examples },
  );
});

test('a history that cannot be read says so, and can be tried again', async () => {
  const main = new StandInMain();
  main.isRunning = false;
  const center = new ConversationCenter({ api: main.api, clock: new ManualClock(0) });
  center.start();
  await main.settle();
  expect(center.state).toMatchObject({ loading: false, snapshot: null, error: { code: 'UNKNOWN' } });
  main.isRunning = true;
  void center.refresh();
  await main.settle();
  expect(center.state).toMatchObject({ loading: false, snapshot: main.snapshot, error: null });
});

test('an error goes when the talk goes on, also from the pet', async () => {
  const main = new StandInMain();
  const center = new ConversationCenter({ api: main.api, clock: new ManualClock(0) });
  center.start();
  void center.refresh();
  await main.settle();
  const viewed = center.state.viewedConversationId ?? '';
  // The stand-in cannot do this.
  await center.exportMarkdown(viewed);
  expect(center.state.error).toEqual({ code: 'HISTORY_EXPORT_FAILED' });
  main.ask(viewed);
  await main.settle();
  expect(center.state.error).toBe(null);
});

test('whoever stops saving begins a new talk, since the old ones can only be read', async () => {
  const main = new StandInMain();
  let mode: ConversationSnapshot['mode'] = 'encrypted';
  const api: ConversationCenterApi = {
    ...main.api,
    getConversationSnapshot: async () =>
      mode === 'session' ? { ...main.snapshot, activeConversationId: null } : main.snapshot,
    getConversationStorageStatus: async () => ({ mode, archiveState: 'ready' }) as HistoryStorageStatus,
  };
  const open = () => {
    const center = new ConversationCenter({ api, clock: new ManualClock(0) });
    center.start();
    return center;
  };
  const viewedIn = async (center: ConversationCenter) => {
    void center.refresh();
    await main.settle();
    return center.state.viewedConversationId;
  };
  const center = open();
  expect(await viewedIn(center)).toBe(main.snapshot.activeConversationId);
  mode = 'session';
  expect([await viewedIn(center), await viewedIn(open())]).toEqual([null, null]);
});
