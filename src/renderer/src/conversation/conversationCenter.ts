import type { ChatApi } from '../../../shared/channels/pages.ts';
import type { Clock } from '../../../shared/clock.ts';
import type {
  ActiveRequestSummary,
  ConversationEvent,
  ConversationFailure,
  ConversationListItem,
  ConversationSnapshot,
  HistoryStorageStatus,
  RequestEndEvent,
} from '../../../shared/conversation.ts';
import type { Off } from '../../../shared/emitter.ts';
import type { AppErrorCode, AppErrorPayload } from '../../../shared/errors.ts';
import { ConversationFeed } from '../kit/conversationFeed.ts';
import { Live } from '../kit/live.ts';
import { continued, type MessagePages, withEnd, withTurn } from './shownMessages.ts';

export interface ConversationCenterState extends MessagePages {
  /** The history is being switched between encrypted storage and memory. */
  loading: boolean;
  /** A message is being sent. */
  starting: boolean;
  /** A deletion, an export or the switch to a temporary history runs. */
  mutating: boolean;
  /** The last action that succeeded. */
  notice: 'deleted' | 'cleared' | 'exported' | null;
  error: AppErrorPayload | null;
  snapshot: ConversationSnapshot | null;
  storage: HistoryStorageStatus | null;
  conversations: readonly ConversationListItem[];
  /** Id of a stored conversation or of the unsaved draft. */
  viewedConversationId: string | null;
  nextConversationCursor: string | null;
}

export type ConversationCenterApi = Pick<
  ChatApi,
  | 'getConversationSnapshot'
  | 'getConversationStorageStatus'
  | 'listConversations'
  | 'getConversationMessages'
  | 'setConversationMode'
  | 'createConversation'
  | 'sendConversation'
  | 'cancelConversation'
  | 'deleteConversation'
  | 'clearConversationHistory'
  | 'exportConversationMarkdown'
  | 'useTemporaryConversationFallback'
  | 'onConversationEvent'
>;

type Success = { ok: true; status?: string };

/** Conversations per page. */
const limit = 50;

const noMessages: MessagePages = { messages: [], nextBeforeOrdinal: null };

/** Cleared by the next successful read. */
const unreadable: AppErrorPayload = { code: 'UNKNOWN' };
const notFound: AppErrorPayload = { code: 'CONVERSATION_NOT_FOUND' };

/** The page's copy of the history, which main owns. Gaps in the events' revisions are noticed. */
export class ConversationCenter extends Live<ConversationCenterState> {
  readonly #api: ConversationCenterApi;
  readonly #clock: Clock;
  readonly #feed: ConversationFeed;
  /** The text being sent, shown as a message until main has stored it. */
  #words = '';
  #refreshing: Promise<void> | null = null;
  #isOutdated = false;

  constructor({ api, clock }: { api: ConversationCenterApi; clock: Clock }) {
    super({
      loading: false,
      starting: false,
      mutating: false,
      notice: null,
      error: null,
      snapshot: null,
      storage: null,
      conversations: [],
      viewedConversationId: null,
      nextConversationCursor: null,
      ...noMessages,
    });
    this.#api = api;
    this.#clock = clock;
    this.#feed = new ConversationFeed({
      api,
      clock,
      hear: (snapshot, event) => this.#hear(snapshot, event),
      miss: () => this.#fail(unreadable),
    });
  }

  start(): Off {
    return this.#feed.start();
  }

  /** While true, nothing can be sent, deleted or exported. */
  get isBusy(): boolean {
    const { starting, mutating, snapshot } = this.state;
    return starting || mutating || Boolean(snapshot?.activeRequest);
  }

  get isDraftViewed(): boolean {
    const { viewedConversationId, snapshot } = this.state;
    return viewedConversationId !== null && viewedConversationId === snapshot?.draftConversationId;
  }

  /** The running reply, if it belongs to the viewed conversation. */
  get liveReply(): ActiveRequestSummary | null {
    const { viewedConversationId, snapshot } = this.state;
    const request = snapshot?.activeRequest;
    return request?.kind === 'chat' && request.conversationId === viewedConversationId ? request : null;
  }

  /** Reads everything again. A call during a running refresh causes one more. */
  readonly refresh = (): Promise<void> => {
    this.#isOutdated = true;
    this.#refreshing ??= this.#catchUp();
    return this.#refreshing;
  };

  readonly selectConversation = async (id: string): Promise<void> => {
    if (id === this.state.viewedConversationId) return;
    this.patch({ viewedConversationId: id, ...noMessages, notice: null, error: null });
    await this.#loadMessages();
  };

  readonly loadMoreConversations = async (): Promise<void> => {
    const { nextConversationCursor: cursor } = this.state;
    if (cursor === null) return;
    try {
      const { items, nextCursor } = await this.#api.listConversations({ cursor, limit });
      if (this.state.nextConversationCursor !== cursor) return;
      this.patch({ conversations: [...this.state.conversations, ...items], nextConversationCursor: nextCursor });
    } catch {
      this.#fail(unreadable);
    }
  };

  readonly loadEarlierMessages = async (): Promise<void> => {
    const { viewedConversationId: conversationId, nextBeforeOrdinal: beforeOrdinal } = this.state;
    if (conversationId === null || beforeOrdinal === null) return;
    const isWanted = () =>
      this.state.viewedConversationId === conversationId && this.state.nextBeforeOrdinal === beforeOrdinal;
    try {
      const { items, nextBeforeOrdinal } = await this.#api.getConversationMessages({ conversationId, beforeOrdinal });
      if (isWanted()) this.patch({ messages: [...items, ...this.state.messages], nextBeforeOrdinal });
    } catch {
      if (isWanted()) this.#fail(notFound);
    }
  };

  readonly setMode = (mode: 'encrypted' | 'session', importCurrentSession = false): Promise<boolean> =>
    this.#act('loading', 'UNKNOWN', () =>
      this.#api.setConversationMode(mode === 'encrypted' ? { mode, importCurrentSession } : { mode }),
    );

  readonly createDraft = async (): Promise<boolean> => {
    const { snapshot, starting } = this.state;
    if (starting || snapshot?.activeRequest) return false;
    try {
      const answer = await this.#api.createConversation();
      if (!answer.ok) return this.#fail(answer.error);
      // Updates the snapshot, which names the new draft.
      await this.#feed.ask();
      this.patch({ viewedConversationId: answer.conversationId, ...noMessages, notice: null, error: null });
      return true;
    } catch {
      return this.#fail({ code: 'UNKNOWN' });
    }
  };

  /** Resolves to true when main accepted the text. */
  readonly send = async (text: string, reminderBypassToken?: string): Promise<boolean> => {
    const { snapshot, starting, viewedConversationId } = this.state;
    const trimmed = text.trim();
    if (!trimmed || starting || snapshot?.activeRequest) return false;
    const request = {
      text: trimmed,
      ...(reminderBypassToken && { reminderBypassToken }),
      ...(viewedConversationId && { conversationId: viewedConversationId }),
    };
    this.#words = trimmed;
    const isTaken = await this.#act('starting', 'CHAT_FAILED', () => this.#api.sendConversation(request));
    this.#words = '';
    return isTaken;
  };

  readonly cancel = async (): Promise<boolean> => {
    const request = this.state.snapshot?.activeRequest;
    if (!request) return false;
    try {
      return await this.#api.cancelConversation(request.id);
    } catch {
      return this.#fail({ code: 'CHAT_FAILED' });
    }
  };

  readonly deleteConversation = async (conversationId: string): Promise<boolean> => {
    if (this.state.snapshot?.activeRequest?.conversationId === conversationId) return false;
    return this.#mutate('HISTORY_DELETE_FAILED', 'deleted', () => this.#api.deleteConversation({ conversationId }));
  };

  readonly clearHistory = async (): Promise<boolean> => {
    if (this.state.snapshot?.activeRequest) return false;
    return this.#mutate('HISTORY_DELETE_FAILED', 'cleared', () => this.#api.clearConversationHistory());
  };

  readonly exportMarkdown = (conversationId: string): Promise<boolean> =>
    this.#mutate('HISTORY_EXPORT_FAILED', 'exported', () => this.#api.exportConversationMarkdown({ conversationId }));

  readonly useTemporaryFallback = (): Promise<boolean> =>
    this.#mutate('HISTORY_WRITE_FAILED', null, () => this.#api.useTemporaryConversationFallback());

  async #mutate(
    thrown: AppErrorCode,
    notice: ConversationCenterState['notice'],
    call: () => Promise<Success | ConversationFailure>,
  ): Promise<boolean> {
    const isDone = await this.#act('mutating', thrown, call);
    if (isDone) this.patch({ notice });
    return isDone;
  }

  /** Resolves to true when the action took effect. False when it failed or the user cancelled it. */
  async #act(
    phase: 'loading' | 'starting' | 'mutating',
    thrown: AppErrorCode,
    call: () => Promise<Success | ConversationFailure>,
  ): Promise<boolean> {
    this.patch({ [phase]: true, notice: null, error: null });
    try {
      const answer = await call();
      if (answer.ok && answer.status === 'cancelled') return false;
      // A failed action may have changed something too.
      const refreshed = this.refresh();
      // Not awaited after sending: the composer clears as soon as this resolves.
      if (phase !== 'starting') await refreshed;
      return answer.ok || this.#fail(answer.error);
    } catch {
      return this.#fail({ code: thrown });
    } finally {
      this.patch({ [phase]: false });
    }
  }

  async #catchUp(): Promise<void> {
    while (this.#isOutdated) {
      this.#isOutdated = false;
      try {
        await this.#read();
      } catch {
        this.#fail(unreadable);
      }
    }
    this.#refreshing = null;
  }

  async #read(): Promise<void> {
    // Reads the snapshot first. A draft that is stored in between is then found in the list.
    const [isTold, storage, list] = await Promise.all([
      this.#feed.ask(),
      this.#api.getConversationStorageStatus(),
      this.#readList(),
    ]);
    const { snapshot, viewedConversationId: viewed, error } = this.state;
    if (!isTold || !snapshot) throw new Error('The chat is not running');
    const ids = [snapshot.draftConversationId, ...list.conversations.map(({ id }) => id)];
    // Whoever stops saving can only read the older conversations, and begins a new one.
    const canOnlyRead = storage.mode === 'session' && storage.archiveState === 'ready';
    const hasJustStopped = canOnlyRead && this.state.storage?.mode === 'encrypted';
    const isKept = viewed !== null && ids.includes(viewed) && !hasJustStopped;
    const next = isKept ? viewed : (snapshot.activeConversationId ?? (canOnlyRead ? null : ids[1]) ?? null);
    this.patch({
      ...{ storage, ...list, error: error === unreadable || error === notFound ? null : error },
      ...(next !== viewed && { viewedConversationId: next, ...noMessages }),
    });
    await this.#loadMessages();
  }

  /** Reads as many conversations as are shown now, so that an older one stays selected. */
  async #readList(): Promise<Pick<ConversationCenterState, 'conversations' | 'nextConversationCursor'>> {
    let { items, nextCursor } = await this.#api.listConversations({ limit });
    // New conversations may have moved the viewed one to the next page.
    const hasViewed = () => {
      const { viewedConversationId: viewed } = this.state;
      return viewed === null || this.isDraftViewed || items.some(({ id }) => id === viewed);
    };
    while (nextCursor !== null && items.length < this.state.conversations.length + (hasViewed() ? 0 : limit)) {
      const page = await this.#api.listConversations({ cursor: nextCursor, limit });
      items = [...items, ...page.items];
      nextCursor = page.nextCursor;
    }
    return { conversations: items, nextConversationCursor: nextCursor };
  }

  async #loadMessages(): Promise<void> {
    const { viewedConversationId: conversationId } = this.state;
    if (conversationId === null || this.isDraftViewed) return this.patch(noMessages);
    const isViewed = () => this.state.viewedConversationId === conversationId;
    try {
      const { items, nextBeforeOrdinal } = await this.#api.getConversationMessages({ conversationId });
      if (isViewed()) this.patch(continued(this.state, { messages: items, nextBeforeOrdinal }));
    } catch {
      // The conversation may be a new draft that the snapshot did not contain yet.
      if (isViewed() && !this.isDraftViewed) this.#fail(notFound);
    }
  }

  #hear(snapshot: ConversationSnapshot, event: ConversationEvent | null): void {
    const isNews = snapshot.revision !== this.state.snapshot?.revision;
    this.patch({ snapshot });
    if (event?.type === 'request-started') this.#begin(event.request);
    else if (event && 'content' in event) this.#end(event);
    if (isNews && event?.type !== 'request-chunk') void this.refresh();
  }

  #begin(request: ActiveRequestSummary): void {
    if (!this.liveReply) return;
    const messages = withTurn(this.state.messages, { request, words: this.#words, now: this.#clock.now() });
    this.patch({ messages, error: null });
  }

  #end(event: RequestEndEvent): void {
    if (event.kind !== 'chat' || event.conversationId !== this.state.viewedConversationId) return;
    this.patch({ messages: withEnd(this.state.messages, event) });
    if (event.type === 'request-failed') this.#fail(event.error);
  }

  #fail(error: AppErrorPayload): false {
    this.patch({ error });
    return false;
  }
}
