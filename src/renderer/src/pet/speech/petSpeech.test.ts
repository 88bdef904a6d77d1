import fc from 'fast-check';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import type {
  ActiveRequestSummary,
  ChatSendResult,
  ConversationChange,
  ConversationEvent,
} from '../../../../shared/conversation.ts';
import type { ProactivePrompt } from '../../../../shared/proactive.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import { BubbleLifecycle } from '../bubbles/useBubbleLifecycle.ts';
import { DesktopConversation, type DesktopConversationSurroundings } from '../conversation/desktopConversation.ts';
import { PetReplies } from './petReplies.ts';
import { PetSpeech, type SpeechCircumstances } from './petSpeech.ts';
import { ReminderDeliveries } from './reminderDeliveries.ts';

type Surroundings<Machine extends abstract new (around: never) => unknown> = ConstructorParameters<Machine>[0];
type Api = DesktopConversationSurroundings['api'] &
  Surroundings<typeof PetReplies>['api'] &
  Surroundings<typeof ReminderDeliveries>['api'];

/** Main as the page knows it. Its answers wait until the test lets them arrive; its events may get lost. */
class Main {
  available = true;
  request: ActiveRequestSummary | null = null;
  reminders: ReminderDelivery[] = [];
  loses = false;
  #revision = 0;
  #requests = 0;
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
    sendConversation: () => this.#answer((): ChatSendResult => this.begin('desktop')),
    introduceConversation: () => this.#answer((): ChatSendResult => this.begin('desktop')),
    cancelConversation: () => this.#answer(() => this.end('request-cancelled')),
    dismissProactivePrompt: async () => true,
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

  begin(source: 'desktop' | 'wechat'): ChatSendResult {
    if (this.request || !this.available) return { ok: false, error: { code: 'CHAT_BUSY' } };
    this.#requests += 1;
    const id = `r${this.#requests}`;
    this.request = { id, conversationId: 'c', kind: 'chat', source, phase: 'thinking', content: '' };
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

const delivery = (occurrenceId: string) => ({ occurrenceId, text: occurrenceId }) as ReminderDelivery;

const prompt = (id: string, kind: ProactivePrompt['kind'], expires: number) =>
  ({ id, kind, text: id, expiresAt: new Date(expires).toISOString() }) as ProactivePrompt;

/** The page without its drawing. */
class Page {
  readonly main = new Main();
  readonly clock = new ManualClock(1_000_000);
  readonly bubbles = new BubbleLifecycle(this.clock);
  readonly conversation = new DesktopConversation({ api: this.main.api, clock: this.clock });
  readonly reminders = new ReminderDeliveries({ api: this.main.api, onCreated() {}, onCompleted() {} });
  readonly replies = new PetReplies({ api: this.main.api, bubbles: this.bubbles, conversation: this.conversation });
  readonly now: SpeechCircumstances = { language: 'en', edge: 'free', update: { state: 'idle' }, isDistracted: false };
  readonly #speech = new PetSpeech({
    ...this,
    profile: { state: { isLoaded: true, petName: 'Moss' }, dueGuide: null } as Surroundings<
      typeof PetSpeech
    >['profile'],
  });
  /** What was closed or has run out. */
  readonly over = new Set<string>();

  constructor() {
    for (const machine of [this.conversation, this.bubbles, this.reminders]) machine.start();
  }

  get shown(): string | undefined {
    return this.bubbles.active?.descriptor.sourceKey;
  }

  /** As the page does it after each drawing. */
  async settle(): Promise<void> {
    for (let turn = 0; turn < 20; turn++) await Promise.resolve();
    for (let before = {}; before !== this.bubbles.state; ) {
      before = this.bubbles.state;
      this.#speech.speak(this.now);
    }
  }

  /** One answer of main arrives. */
  async hear(index = 0): Promise<void> {
    this.main.waiting.splice(index % Math.max(1, this.main.waiting.length), 1)[0]?.();
    await this.settle();
  }

  async hearAll(): Promise<void> {
    while (this.main.waiting.length) await this.hear();
  }

  close(): void {
    if (this.shown) this.over.add(this.shown);
    this.bubbles.dismissActive();
  }

  wait(milliseconds: number): void {
    const before = this.shown;
    this.clock.advance(milliseconds);
    if (before && this.shown !== before && this.bubbles.compactProactive?.descriptor.sourceKey !== before) {
      this.over.add(before);
    }
  }
}

const composer = { isOpened: false, close() {} };
let names = 0;
const unique = () => `n${++names}`;

const steps: Record<string, (page: Page) => void | Promise<void>> = {
  say: ({ conversation }) => void conversation.send('hi'),
  stop: ({ conversation }) => conversation.cancel(),
  introduce: ({ conversation }) => conversation.introduce(),
  tap: ({ replies }) => replies.answerTap(composer),
  close: (page) => {
    const kind = page.bubbles.active?.descriptor.kind;
    if (kind && !['thinking', 'streaming', 'personalReminder'].includes(kind)) page.close();
  },
  unfold: ({ bubbles }) => bubbles.expandCompact(),
  read: ({ bubbles }) => bubbles.pause(),
  look: ({ bubbles }) => bubbles.resume(),
  done: ({ reminders }) => void (reminders.first && reminders.answer(reminders.first.occurrenceId, 'complete')),
  grow: ({ main }) => main.grow('word '),
  complete: ({ main }) => void main.end('request-completed'),
  fail: ({ main }) => void main.end('request-failed'),
  chatElsewhere: ({ main }) => void main.begin('desktop'),
  chatOnPhone: ({ main }) => void main.begin('wechat'),
  loseTouch: ({ main }) => void Object.assign(main, { loses: !main.loses }),
  switchOff: ({ main }) => main.switch(false),
  switchOn: ({ main }) => main.switch(true),
  ask: ({ main, clock }) => main.tell('prompt', prompt(unique(), 'conversation_seed', clock.now() + 90_000)),
  muse: ({ main, clock }) => main.tell('prompt', prompt(unique(), 'ambient_line', clock.now() + 60_000)),
  withdraw: ({ main }) => main.tell('prompt', null),
  remind: ({ main }) => {
    main.reminders.push(delivery(unique()));
    main.tell('delivery', { type: 'queue-changed' });
  },
  wait: (page) => page.wait(3000),
  waitLong: (page) => page.wait(50_000),
  moveAway: ({ now }) => void Object.assign(now, { edge: now.edge === 'free' ? 'left' : 'free' }),
};
const step = fc.oneof(
  { weight: 3, arbitrary: fc.constantFrom(...Object.keys(steps)) },
  { weight: 2, arbitrary: fc.nat({ max: 5 }) },
);

test('whatever happens in whatever order, nothing closed comes back and the chat goes on', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 60, size: 'max' }), async (story) => {
      const page = new Page();
      const { main, conversation, bubbles } = page;
      await page.hear();
      for (const happened of story) {
        if (typeof happened === 'number') await page.hear(happened);
        else await steps[happened]!(page);
        await page.settle();
        const { active, compactProactive, suspendedUpdate } = bubbles.state;
        const keys = [active, compactProactive, suspendedUpdate].flatMap((entry) => entry?.descriptor.sourceKey ?? []);
        expect(new Set(keys).size).toBe(keys.length);
        for (const key of keys) expect(page.over, key).not.toContain(key);
        const { status } = conversation.state;
        const kind = active?.descriptor.kind;
        if (status === 'error' && page.now.edge === 'free') expect(['error', 'personalReminder']).toContain(kind);
        if (kind === 'thinking' || kind === 'streaming') expect(kind).toBe(status);
      }

      // Everything calms down, and the user speaks to the pet.
      main.loses = false;
      main.switch(true);
      page.now.edge = 'free';
      await page.hearAll();
      main.end('request-completed');
      main.noteSomething();
      await page.hearAll();
      while (page.reminders.first) {
        void page.reminders.answer(page.reminders.first.occurrenceId, 'complete');
        await page.hearAll();
      }
      expect(conversation.send('Are you there?')).toBe(true);
      await page.settle();
      expect(bubbles.active?.descriptor.kind).toBe('thinking');
      await page.hearAll();
      main.grow('Always');
      steps.remind!(page);
      await page.hearAll();
      main.end('request-completed');
      await page.settle();
      expect(bubbles.active?.descriptor.kind).toBe('personalReminder');
      steps.done!(page);
      await page.hearAll();
      expect(bubbles.active?.descriptor).toMatchObject({ kind: 'result', text: 'Always' });
    }),
    { numRuns: 1000 },
  );
});
