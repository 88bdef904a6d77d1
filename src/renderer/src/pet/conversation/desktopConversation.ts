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

/** The part of the chat that the pet shows: one request, which came from this desktop. */
export interface DesktopConversationState {
  available: boolean;
  status: 'idle' | 'thinking' | 'streaming' | 'error';
  /** The reply so far. */
  reply: string;
  /** The key of the bubble that shows the request. */
  presentationKey: string | null;
  error: AppErrorPayload | null;
  /** What the pet says by itself. */
  proactivePrompt: ProactivePrompt | null;
}

const quiet = { status: 'idle', reply: '', presentationKey: null, error: null } as const;
const chatFailed: AppErrorPayload = { code: 'CHAT_FAILED' };

export interface DesktopConversationGiven {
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
  /** The pet starts thinking about a request, and stops when words arrive or the request ends. Each once a request. */
  onDesktopRequestStarted?(key: string): void;
  onDesktopRequestReady?(key: string): void;
}

type Answer = Awaited<ReturnType<PetApi['sendConversation']>>;

export class DesktopConversation extends Live<DesktopConversationState> {
  readonly #given: DesktopConversationGiven;
  /** The request that is shown. */
  #requestId: string | null = null;
  /** The number of the local request that main has not answered yet. */
  #pending: number | null = null;
  #lastLocal = 0;
  #failedReads = 0;
  #thinkingKey: string | null = null;
  /** The question that the text being sent answers. It comes back if main refuses the text. */
  #heldSeed: ProactivePrompt | null = null;
  #forgetExpiry: Off = () => {};
  /** The pet is introducing itself. Outdated when the user has since chosen another pet or name. */
  #introduction: 'none' | 'current' | 'outdated' = 'none';
  /** Runs while the chat is available. */
  readonly #feed: ConversationFeed;
  #leaveFeed: Off = () => {};

  constructor(given: DesktopConversationGiven) {
    super({ available: false, ...quiet, proactivePrompt: null });
    this.#given = given;
    this.#feed = new ConversationFeed({
      api: given.api,
      clock: given.clock,
      hear: (snapshot, event) => this.#hear(snapshot, event),
      miss: () => this.#miss(),
    });
  }

  start(): Off {
    const { api, clock } = this.#given;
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

  /** True when main has taken the text. Otherwise the chat field keeps it. */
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
    return this.#await(local, this.#given.api.sendConversation(request));
  };

  /** The pet introduces itself. If it is already doing so, it starts again. */
  readonly introduce = (): void => {
    if (this.#introduction !== 'none') {
      this.#introduction = 'outdated';
      this.cancel();
      return;
    }
    if (!this.#isFree()) return;
    this.dismissProactivePrompt();
    this.#introduction = 'current';
    void this.#await(this.#begin(), this.#given.api.introduceConversation());
  };

  get isIntroducing(): boolean {
    return this.#introduction !== 'none';
  }

  readonly cancel = (): void => {
    if (this.#requestId) this.#given.api.cancelConversation(this.#requestId).catch(() => {});
  };

  /** Forgets the last reply or error. */
  readonly reset = (): void => this.patch(quiet);

  readonly acknowledgeError = (): void => {
    if (this.state.status === 'error') this.reset();
  };

  readonly dismissProactivePrompt = (): void => {
    const { proactivePrompt } = this.state;
    if (!proactivePrompt) return;
    this.#takePrompt(null);
    this.#given.api.dismissProactivePrompt(proactivePrompt.id).catch(() => {});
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
    // The event that the request has started usually comes first. If it was lost, the end may be lost too.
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
    // After the caller has shown how the request ended.
    if (this.#introduction === 'outdated') queueMicrotask(this.introduce);
    this.#introduction = 'none';
  }

  /** Reports which request the pet is thinking about. */
  #think(key: string | null): void {
    if (key === this.#thinkingKey) return;
    const before = this.#thinkingKey;
    this.#thinkingKey = key;
    if (before) this.#given.onDesktopRequestReady?.(before);
    if (key) this.#given.onDesktopRequestStarted?.(key);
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

  /** Nothing is running: the event that ended the shown request was lost. */
  #forget(): void {
    this.#think(null);
    if (this.#requestId === null) return;
    this.#end();
    this.patch(quiet);
  }

  #miss(): void {
    // Main still answers a request of our own. The end of any other may have been missed.
    if (this.#pending !== null) return;
    this.#end();
    this.#failedReads += 1;
    this.patch({ error: chatFailed, status: 'error', presentationKey: `error:snapshot:${this.#failedReads}` });
  }

  #takePrompt(prompt: ProactivePrompt | null): void {
    this.#forgetExpiry();
    const left = prompt ? Date.parse(prompt.expiresAt) - this.#given.clock.now() : 0;
    if (prompt && left > 0) {
      this.#forgetExpiry = this.#given.clock.after(left, this.dismissProactivePrompt);
      this.patch({ proactivePrompt: prompt });
    } else this.patch({ proactivePrompt: null });
  }

  #restoreSeed(): void {
    const seed = this.#heldSeed;
    this.#heldSeed = null;
    if (seed && !this.state.proactivePrompt) this.#takePrompt(seed);
  }
}
