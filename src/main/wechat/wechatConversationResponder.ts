/*
 * Puts a WeChat text to the desktop's chat and waits for the matching end event, the time limit or
 * the channel's stop signal, whichever comes first. `reply` makes one try, or a second in a new
 * conversation if the old one cannot be used, and turns everything but a model's answer or an
 * abort into guidance. State lives within a single try, so questions do not share any.
 */
import type { Clock } from '../../shared/clock.ts';
import type { RequestEndEvent } from '../../shared/conversation.ts';
import { together } from '../../shared/emitter.ts';
import type { AppErrorCode } from '../../shared/errors.ts';
import type { Language } from '../../shared/values.ts';
import type { Port } from '../ports/table.ts';
import { onAbort } from './waiting.ts';
import { type WechatGuidanceKind, wechatGuidanceText } from './wechatGuidance.ts';

/**
 * Holds for one try. A reply that needs the second try starts a new timer and can take longer.
 */
const wechatReplyLimitMs = 90_000;

export type WechatReply =
  | { kind: 'model'; text: string; conversationId: string }
  /** Tells the user what to do, in place of an answer. */
  | { kind: 'guidance'; text: string; conversationId?: string }
  | { kind: 'aborted' };

/** The part of the desktop's chat that is needed here. */
export type WechatChat = Pick<Port<'conversation'>, 'hasActiveProvider' | 'subscribe' | 'sendFromChannel' | 'cancel'>;

interface Question {
  text: string;
  conversationId?: string;
  signal: AbortSignal;
}

/**
 * The result of one try. `missing-conversation` stays inside this class: `reply` either tries
 * again or reports it as `failed`.
 */
type Outcome =
  | Extract<WechatReply, { kind: 'model' | 'aborted' }>
  | { kind: WechatGuidanceKind | 'missing-conversation'; conversationId?: string };

/**
 * Codes that are not listed count as `failed`.
 */
const refusals: Partial<Record<AppErrorCode, Outcome['kind'] & (WechatGuidanceKind | 'missing-conversation')>> = {
  NO_ACTIVE_PROVIDER: 'no-model',
  CHAT_BUSY: 'busy',
  CONVERSATION_NOT_FOUND: 'missing-conversation',
  HISTORY_DISABLED: 'missing-conversation',
  INVALID_CHAT_REQUEST: 'invalid',
};
const timeouts: readonly AppErrorCode[] = ['FIRST_TOKEN_TIMEOUT', 'IDLE_TIMEOUT', 'TOTAL_TIMEOUT'];

/** Asks the model that also answers on the desktop, in a conversation of WeChat's own. */
export class WechatConversationResponder {
  readonly #chat: WechatChat;
  readonly #getLanguage: () => Language;
  readonly #clock: Clock;

  constructor(given: { chat: WechatChat; getLanguage: () => Language; clock: Clock }) {
    this.#chat = given.chat;
    this.#getLanguage = given.getLanguage;
    this.#clock = given.clock;
  }

  async reply(question: Question): Promise<WechatReply> {
    let outcome = await this.#requestOnce(question);
    // Without an id there was no old conversation to blame, so a second try would only repeat the
    // first.
    if (outcome.kind === 'missing-conversation' && question.conversationId) {
      outcome = await this.#requestOnce({ ...question, conversationId: undefined });
    }
    if (outcome.kind === 'aborted' || outcome.kind === 'model') return outcome;
    const kind = outcome.kind === 'missing-conversation' ? 'failed' : outcome.kind;
    const text = wechatGuidanceText(kind, this.#getLanguage());
    return { kind: 'guidance', text, conversationId: outcome.conversationId };
  }

  async #requestOnce({ text, conversationId, signal }: Question): Promise<Outcome> {
    if (signal.aborted) return { kind: 'aborted' };
    const { promise: givenUp, resolve: giveUp } = Promise.withResolvers<'aborted' | 'timeout'>();
    const { promise: ended, resolve: end } = Promise.withResolvers<RequestEndEvent>();
    /** By request id: a request can end before the call that started it returns its id. */
    const ends = new Map<string, RequestEndEvent>();
    let requestId: string | undefined;
    // Subscribing comes before sending, because an end emitted during the sending would otherwise
    // be lost and the reply would run into the time limit.
    const off = together(
      this.#chat.subscribe((event) => {
        if (!('kind' in event)) return;
        ends.set(event.requestId, event);
        if (event.requestId === requestId) end(event);
      }),
      // Also limits the sending, which may wait until somebody at the computer unlocks the secret store.
      this.#clock.after(wechatReplyLimitMs, () => giveUp('timeout')),
      onAbort(signal, () => giveUp('aborted')),
    );
    try {
      const sending = this.#send(text, conversationId);
      const sent = await Promise.race([sending, givenUp]);
      // Only `givenUp` yields a string; the chat's own result is an object.
      if (typeof sent === 'string') {
        // Nobody waits for a request that is accepted from now on, so it is cancelled as soon as
        // its id is known. `sending` cannot reject, because `#send` catches.
        void sending.then((late) => (late.ok ? this.#cancel(late.requestId) : undefined));
        // A timeout at this point becomes `failed`: the chat has not accepted anything, so it was
        // not the reply that took too long.
        return { kind: sent === 'timeout' ? 'failed' : sent };
      }
      if (!sent.ok) return { kind: refusals[sent.error.code] ?? 'failed' };
      ({ requestId } = sent);
      // If the end of `r` came before `r` was returned, the subscriber could only store it, and it
      // is picked up here. No `await` separates this from setting `requestId`, so no event can
      // fall in between.
      const before = ends.get(requestId);
      if (before) end(before);
      const outcome = await Promise.race([ended, givenUp]);
      const known = sent.conversationId ?? undefined;
      if (typeof outcome !== 'string') return readEnd(outcome, known);
      // Giving up ends only the waiting here; the chat would go on generating without this call.
      await this.#cancel(requestId);
      return { kind: outcome, conversationId: known };
    } finally {
      // Runs on every way out, so that neither the subscription, the timer nor the abort listener
      // outlives the try.
      off();
    }
  }

  /**
   * Turns an exception into an ordinary refusal. `CHAT_FAILED` has no entry in `refusals`, so it
   * ends as `failed`.
   */
  async #send(text: string, conversationId: string | undefined) {
    try {
      return await this.#chat.sendFromChannel(text, { source: 'wechat', conversationId });
    } catch {
      return { ok: false, error: { code: 'CHAT_FAILED' } } as const;
    }
  }

  async #cancel(requestId: string): Promise<void> {
    try {
      await this.#chat.cancel(requestId);
    } catch {
      // The chat was switched off, which has ended the request.
    }
  }
}

/**
 * A completed request counts as an answer only with a conversation and with more than blanks:
 * content of two spaces gives `failed`. The text itself is passed on untrimmed.
 */
function readEnd(event: RequestEndEvent, conversationId: string | undefined): Outcome {
  if (event.type === 'request-completed' && conversationId && event.content.trim()) {
    return { kind: 'model', text: event.content, conversationId };
  }
  const isLate = event.type === 'request-failed' && timeouts.includes(event.error.code);
  return { kind: isLate ? 'timeout' : 'failed', conversationId };
}
