import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { Clock } from '../../../../shared/clock.ts';
import type {
  ActiveRequestSummary,
  ConversationEvent,
  ConversationSnapshot,
  RequestEndEvent,
} from '../../../../shared/conversation.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { AppErrorPayload } from '../../../../shared/errors.ts';
import type { ProactivePrompt } from '../../../../shared/proactive.ts';
import { ConversationFeed } from '../../kit/conversationFeed.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';

/** What the pet shows of the chat: the one running request that came from this desktop. */
export interface DesktopConversationState {
  available: boolean;
  status: 'idle' | 'thinking' | 'streaming' | 'error';
  /** As far as it has come, or whole. */
  reply: string;
  /** Names the bubble in which the request is shown. */
  presentationKey: string | null;
  error: AppErrorPayload | null;
  /** What the pet says now of its own accord. */
  proactivePrompt: ProactivePrompt | null;
}

const quiet = { status: 'idle', reply: '', presentationKey: null, error: null } as const;
const chatFailed: AppErrorPayload = { code: 'CHAT_FAILED' };

export interface DesktopConversationSurroundings {
  api: Pick<
    PetApi,
    | 'isConversationAvailable'
    | 'onConversationAvailabilityChanged'
    | 'getConversationSnapshot'
    | 'onConversationEvent'
    | 'sendConversation'
    | 'cancelConversation'
    | 'introduceConversation'
    | 'onProactivePrompt'
    | 'dismissProactivePrompt'
  >;
  clock: Clock;
  /** The pet begins to think about a request, and comes to an end with that. Each is told once a request. */
  onDesktopRequestStarted?(key: string): void;
  onDesktopRequestReady?(key: string): void;
}

type Answer = Awaited<ReturnType<PetApi['sendConversation']>>;

export class DesktopConversation extends Live<DesktopConversationState> {
  readonly #around: DesktopConversationSurroundings;
  /** The request that is followed. */
  #requestId: string | null = null;
  /** The number of the local request that main has not answered yet. */
  #pending: number | null = null;
  #lastLocal = 0;
  #failedReads = 0;
  #thinkingKey: string | null = null;
  /** The question that the text on its way answers. It comes back if that text does not arrive. */
  #heldSeed: ProactivePrompt | null = null;
  #forgetExpiry: Off = () => {};
  /** Of the pet by itself. Outdated, when it has become another one meanwhile. */
  #introduction: 'none' | 'current' | 'outdated' = 'none';
  /** Followed while there is a chat. */
  readonly #feed: ConversationFeed;
  #leaveFeed: Off = () => {};

  constructor(around: DesktopConversationSurroundings) {
    super({ available: false, ...quiet, proactivePrompt: null });
    this.#around = around;
    this.#feed = new ConversationFeed({
      api: around.api,
      clock: around.clock,
      hear: (snapshot, event) => this.#hear(snapshot, event),
      miss: () => this.#miss(),
    });
  }

  start(): Off {
    const { api, clock } = this.#around;
    const availability = new MainValue(
      { ask: api.isConversationAvailable, listen: api.onConversationAvailabilityChanged },
      clock,
    );
    return together(
      availability.follow((available) => this.#setAvailable(available)),
      api.onProactivePrompt((prompt) => this.#takePrompt(prompt)),
      () => this.#leaveFeed(),
      () => this.#forgetExpiry(),
    );
  }

  /** True when main has taken the text. Any other still belongs to whoever typed it. */
  readonly send = async (text: string, reminderBypassToken?: string): Promise<boolean> => {
    const trimmed = text.trim();
    if (!trimmed || !this.#isFree()) return false;
    const prompt = this.state.proactivePrompt;
    const seed = prompt?.kind === 'conversation_seed' ? prompt : null;
    if (seed) this.#takePrompt(null);
    else this.dismissProactivePrompt();
    this.#heldSeed = seed;
    const local = this.#begin();
    this.#think(this.state.presentationKey);
    const request = {
      text: trimmed,
      ...(reminderBypassToken && { reminderBypassToken }),
      ...(seed && { proactivePromptId: seed.id }),
    };
    return this.#await(local, this.#around.api.sendConversation(request));
  };

  /** The pet presents itself, and begins anew when it is in the middle of that. */
  readonly introduce = (): void => {
    if (this.#introduction !== 'none') {
      this.#introduction = 'outdated';
      this.cancel();
      return;
    }
    if (!this.#isFree()) return;
    this.dismissProactivePrompt();
    this.#introduction = 'current';
    void this.#await(this.#begin(), this.#around.api.introduceConversation());
  };

  get isIntroducing(): boolean {
    return this.#introduction !== 'none';
  }

  readonly cancel = (): void => {
    if (this.#requestId) this.#around.api.cancelConversation(this.#requestId).catch(() => {});
  };

  /** Forgets what was said last. */
  readonly reset = (): void => this.patch(quiet);

  readonly acknowledgeError = (): void => {
    if (this.state.status === 'error') this.reset();
  };

  readonly dismissProactivePrompt = (): void => {
    const { proactivePrompt } = this.state;
    if (!proactivePrompt) return;
    this.#takePrompt(null);
    this.#around.api.dismissProactivePrompt(proactivePrompt.id).catch(() => {});
  };

  #isFree(): boolean {
    return this.state.available && this.#requestId === null && this.#pending === null;
  }

  #begin(): number {
    this.#lastLocal += 1;
    this.#pending = this.#lastLocal;
    this.patch({ ...quiet, status: 'thinking', presentationKey: `request:local:${this.#lastLocal}` });
    return this.#lastLocal;
  }

  async #await(local: number, answer: Promise<Answer>): Promise<boolean> {
    const result = await answer.catch(() => ({ ok: false, error: chatFailed }) as const);
    if (!result.ok) {
      if (local === this.#lastLocal) {
        this.#end();
        this.#restoreSeed();
        this.patch({ error: result.error, status: 'error' });
      }
      return false;
    }
    // Usually the event that it has begun comes first. Without that, it may be over unseen.
    if (local === this.#pending) {
      this.#follow(result.requestId);
      void this.#feed.ask();
    }
    return true;
  }

  #follow(requestId: string | null): void {
    const isNew = requestId !== this.#requestId;
    this.#pending = null;
    this.#requestId = requestId;
    if (requestId) this.#heldSeed = null;
    if (isNew && this.#introduction === 'outdated') this.cancel();
  }

  #end(): void {
    this.#follow(null);
    this.#think(null);
    // Whoever ends it first shows how it ended.
    if (this.#introduction === 'outdated') queueMicrotask(this.introduce);
    this.#introduction = 'none';
  }

  /** Tells whoever watches for which request the pet is thinking. */
  #think(key: string | null): void {
    if (key === this.#thinkingKey) return;
    const before = this.#thinkingKey;
    this.#thinkingKey = key;
    if (before) this.#around.onDesktopRequestReady?.(before);
    if (key) this.#around.onDesktopRequestStarted?.(key);
  }

  #setAvailable(available: boolean): void {
    this.#leaveFeed();
    if (available) {
      this.patch({ available });
      this.#leaveFeed = this.#feed.start();
      return;
    }
    this.#end();
    this.#lastLocal += 1;
    this.patch({ available, ...quiet });
  }

  #hear({ activeRequest }: ConversationSnapshot, event: ConversationEvent | null): void {
    if (activeRequest?.source === 'desktop') this.#adopt(activeRequest);
    else if (!event) this.#forget();
    else if ('content' in event && event.requestId === this.#requestId) this.#finish(event);
  }

  #adopt({ id, kind, phase, content }: ActiveRequestSummary): void {
    if (kind === 'chat') this.#introduction = 'none';
    const isNew = this.#requestId !== id;
    const isOurs = this.#pending !== null || !isNew;
    if (!isOurs) this.dismissProactivePrompt();
    const presentationKey = (isOurs && this.state.presentationKey) || `request:${id}`;
    this.#follow(id);
    this.patch({ reply: content, error: null, presentationKey, status: phase });
    if (phase !== 'thinking') this.#think(null);
    else if (!isOurs) this.#think(presentationKey);
  }

  #finish(event: RequestEndEvent): void {
    const { content: reply } = event;
    this.#end();
    if (event.type === 'request-failed') this.patch({ reply, error: event.error, status: 'error' });
    else if (event.type === 'request-completed' || reply) this.patch({ reply, status: 'idle' });
    else this.patch(quiet);
  }

  /** Nothing is running, so whatever was followed has ended unseen. */
  #forget(): void {
    this.#think(null);
    if (this.#requestId === null) return;
    this.#end();
    this.patch(quiet);
  }

  #miss(): void {
    // A request of our own will be answered; any other may have ended unseen.
    if (this.#pending !== null) return;
    this.#end();
    this.#failedReads += 1;
    this.patch({ error: chatFailed, status: 'error', presentationKey: `error:snapshot:${this.#failedReads}` });
  }

  #takePrompt(prompt: ProactivePrompt | null): void {
    this.#forgetExpiry();
    const left = prompt ? Date.parse(prompt.expiresAt) - this.#around.clock.now() : 0;
    if (prompt && left > 0) {
      this.#forgetExpiry = this.#around.clock.after(left, this.dismissProactivePrompt);
      this.patch({ proactivePrompt: prompt });
    } else this.patch({ proactivePrompt: null });
  }

  #restoreSeed(): void {
    const seed = this.#heldSeed;
    this.#heldSeed = null;
    if (seed && !this.state.proactivePrompt) this.#takePrompt(seed);
  }
}
