import type { Clock } from '../../shared/clock.ts';
import type { WechatCycleSummary } from '../../shared/wechat.ts';
import { WechatExperimentError } from './errors.ts';
import type { WechatIlinkTransport } from './ilinkTransport.ts';
import { acceptWechatMessage, fitWechatReply, wechatDedupeId, wechatFallbackReply } from './inboundText.ts';
import { rest } from './waiting.ts';
import type { WechatReply } from './wechatConversationResponder.ts';
import { type WechatConnectionState, type WechatStateStore, wechatDedupeMemory } from './wechatStateStore.ts';

/** A server that answers at once without anything new is not asked more often than this. */
const shortestCycleMs = 1000;

interface WechatResponder {
  reply(question: { text: string; conversationId?: string; signal: AbortSignal }): Promise<WechatReply>;
}

/** Answers each message of the paired user, at most once. */
export class WechatReplyService {
  readonly #transport: Pick<WechatIlinkTransport, 'getUpdates' | 'sendText'>;
  readonly #stateStore: Pick<WechatStateStore, 'load' | 'save'>;
  readonly #responder: WechatResponder;
  readonly #clock: Clock;

  constructor(given: {
    transport: Pick<WechatIlinkTransport, 'getUpdates' | 'sendText'>;
    stateStore: Pick<WechatStateStore, 'load' | 'save'>;
    responder: WechatResponder;
    clock: Clock;
  }) {
    this.#transport = given.transport;
    this.#stateStore = given.stateStore;
    this.#responder = given.responder;
    this.#clock = given.clock;
  }

  /** Runs until the signal is aborted. Any other error ends it and is thrown. */
  async runFixedReplyLoop(signal: AbortSignal, onCycle: (summary: WechatCycleSummary) => void): Promise<void> {
    while (!signal.aborted) {
      const startedAt = this.#clock.now();
      try {
        const summary = await this.runFixedReplyOnce(signal);
        onCycle(summary);
        const isNews = summary.received > summary.duplicates + summary.skipped;
        if (!isNews && this.#clock.now() - startedAt < shortestCycleMs)
          await rest(this.#clock, shortestCycleMs, signal);
      } catch (error) {
        if (!signal.aborted) throw error;
      }
    }
  }

  /** Waits for messages and answers them. After an abort the remaining ones come again next time. */
  async runFixedReplyOnce(signal: AbortSignal): Promise<WechatCycleSummary> {
    let state = await this.#requireConnectedState();
    const save = async (change: Partial<WechatConnectionState>) => {
      state = { ...state, ...change };
      await this.#stateStore.save(state);
    };
    const { messages, syncCursor } = await this.#transport.getUpdates({ ...state, signal });
    const summary: WechatCycleSummary = {
      ...{ received: messages.length, replied: 0, modelReplies: 0, guidanceReplies: 0 },
      ...{ duplicates: 0, skipped: 0, deliveryUncertain: 0 },
    };
    const ids = messages.map(wechatDedupeId);
    // Messages are taken in order. Those before the oldest remembered id were taken too; their ids are already
    // forgotten.
    const firstNotForgotten =
      state.recentMessageIds.length < wechatDedupeMemory ? 0 : ids.indexOf(state.recentMessageIds[0]);

    for (const [index, message] of messages.entries()) {
      if (signal.aborted) return summary;
      const question = acceptWechatMessage(message, state);
      if (!question) {
        summary.skipped++;
        continue;
      }
      const { text, dedupeId, ...address } = question;
      if (index < firstNotForgotten || state.recentMessageIds.includes(dedupeId)) {
        summary.duplicates++;
        continue;
      }
      // Saved before the reply, so that no message is answered twice, also after a crash.
      await save({ recentMessageIds: [...state.recentMessageIds, dedupeId].slice(-wechatDedupeMemory) });
      const reply = await this.#reply(text, state.conversationId, signal);
      if (reply.kind === 'aborted') {
        summary.skipped++;
        continue;
      }
      const { conversationId = state.conversationId } = reply;
      if (conversationId !== state.conversationId) await save({ conversationId });
      try {
        const { fromUserId: toUserId, contextToken, runId } = address;
        await this.#transport.sendText(
          { ...state, toUserId, text: fitWechatReply(reply.text), contextToken, runId },
          signal,
        );
        summary.replied++;
        summary[reply.kind === 'model' ? 'modelReplies' : 'guidanceReplies']++;
      } catch {
        summary.deliveryUncertain++;
      }
    }
    if (!signal.aborted && syncCursor !== state.syncCursor) await save({ syncCursor });
    return summary;
  }

  async #reply(text: string, conversationId: string | undefined, signal: AbortSignal): Promise<WechatReply> {
    try {
      return await this.#responder.reply({ text, conversationId, signal });
    } catch {
      return signal.aborted ? { kind: 'aborted' } : { kind: 'guidance', text: wechatFallbackReply };
    }
  }

  async #requireConnectedState(): Promise<WechatConnectionState> {
    const loaded = await this.#stateStore.load();
    if (loaded.status === 'ready') return loaded.state;
    throw new WechatExperimentError(loaded.status === 'locked' ? 'state-locked' : 'not-connected');
  }
}
