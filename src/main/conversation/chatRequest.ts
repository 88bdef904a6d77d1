import type { Clock } from '../../shared/clock.ts';
import type {
  ActiveRequestSummary,
  ConversationChange,
  ConversationSource,
  RequestKind,
} from '../../shared/conversation.ts';
import type { Off } from '../../shared/emitter.ts';
import { AppError, type AppErrorCode, type AppErrorPayload, toErrorPayload } from '../../shared/errors.ts';
import type { Log } from '../base/log.ts';
import type { ActiveProvider } from '../base/providerRequest.ts';
import type { AssistantUpdateInput } from './conversationRepository.ts';
import type { ProviderMessage, StreamChat } from './providerStream.ts';
import { RequestDeadline } from './requestDeadline.ts';

const maxReplyChars = 32_000;
const checkpointChars = 1_024;
const checkpointIntervalMs = 1_000;

export interface ChatRequestGiven {
  id: string;
  kind: RequestKind;
  source: ConversationSource;
  /** The stored message that the reply fills; an introduction has none. */
  target?: { conversationId: string; messageId: string; createdAt: number };
  provider: ActiveProvider;
  messages: readonly ProviderMessage[];
  stream: StreamChat;
  /** Stores the reply; throws when that fails. */
  updateMessage: (update: AssistantUpdateInput) => void;
  emit: (change: ConversationChange) => void;
  /** Stores the revision of the last event. */
  persistRevision: () => void;
  /** Called when the request has ended and another may start. */
  release: (request: ChatRequest) => void;
  clock: Clock;
  log: Log;
}

/** One request to the model. It ends in exactly one way: completed, failed, cancelled or interrupted. */
export class ChatRequest {
  readonly #given: ChatRequestGiven;
  readonly #startedAt: number;
  readonly #controller = new AbortController();
  readonly #deadline: RequestDeadline;
  #content = '';
  /** How much of the content is stored. */
  #checkpointContentLength = 0;
  #stopCheckpointTimer: Off | undefined;
  /** Set when the stream was aborted from this side; reported instead of the abort itself. */
  #forcedError: AppErrorPayload | undefined;
  #timeoutCode: AppErrorCode | undefined;
  #isFinalized = false;

  constructor(given: ChatRequestGiven) {
    this.#given = given;
    this.#startedAt = given.clock.now();
    this.#deadline = new RequestDeadline(given.clock, (code) => {
      this.#timeoutCode = code;
      this.#controller.abort();
    });
  }

  get id(): string {
    return this.#given.id;
  }

  get conversationId(): string | null {
    return this.#given.target?.conversationId ?? null;
  }

  /** The stored reply; none for an introduction. */
  get messageId(): string | undefined {
    return this.#given.target?.messageId;
  }

  get summary(): ActiveRequestSummary {
    const { id, kind, source } = this.#given;
    const phase = this.#content ? 'streaming' : 'thinking';
    return { id, conversationId: this.conversationId, kind, source, phase, content: this.#content };
  }

  /** Asks the provider and settles when the request has ended. Never throws. */
  async run(): Promise<void> {
    if (this.#isFinalized) return;
    const { provider, messages, stream, log } = this.#given;
    const { id: providerId, ...access } = provider;
    const { signal } = this.#controller;
    try {
      await stream({ ...access, providerId, messages, signal }, (text) => this.#receiveDelta(text));
      signal.throwIfAborted();
      if (this.#content.trim()) this.#finalizeCompleted();
      else this.#finalizeFailed({ code: 'EMPTY_REPLY' });
    } catch (error) {
      if (this.#isFinalized) return;
      const category = this.#timeoutCode ? 'timeout' : signal.aborted ? 'cancelled' : 'provider';
      log.logError('chat.failed', error, { providerId, durationMs: this.#durationMs(), category });
      this.#finalizeFailed(
        this.#forcedError ?? (this.#timeoutCode ? { code: this.#timeoutCode } : toErrorPayload(error)),
      );
    }
  }

  /** Called for the user. Returns false when the request has already ended. */
  cancel(): boolean {
    if (this.#isFinalized) return false;
    this.#controller.abort();
    this.#updateAssistant('cancelled');
    this.#finalize({ type: 'request-cancelled' });
    return true;
  }

  /** For the end of the application: stores the partial reply and emits no event. */
  interrupt(): void {
    if (this.#isFinalized) return;
    this.#controller.abort();
    this.#updateAssistant('interrupted');
    this.#finalize();
  }

  #receiveDelta(text: string): void {
    if (this.#isFinalized || !text) return;
    const { signal } = this.#controller;
    if (this.#content.length + text.length > maxReplyChars) this.#abort('REPLY_TOO_LONG');
    signal.throwIfAborted();
    this.#content += text;
    this.#deadline.receivedDelta();
    this.#given.emit({ type: 'request-chunk', requestId: this.id, delta: text });
    // A listener may have cancelled the request.
    if (!this.#isFinalized && this.#given.target) this.#scheduleCheckpoint();
    signal.throwIfAborted();
  }

  #scheduleCheckpoint(): void {
    if (this.#content.length - this.#checkpointContentLength >= checkpointChars) this.#checkpoint();
    else if (!this.#stopCheckpointTimer) {
      this.#stopCheckpointTimer = this.#given.clock.after(checkpointIntervalMs, () => {
        this.#stopCheckpointTimer = undefined;
        if (!this.#isFinalized && this.#content.length > this.#checkpointContentLength) this.#checkpoint();
      });
    }
  }

  #checkpoint(): void {
    this.#clearCheckpointTimer();
    if (this.#updateAssistant('streaming')) {
      this.#checkpointContentLength = this.#content.length;
      this.#given.persistRevision();
    } else this.#abort('HISTORY_WRITE_FAILED');
  }

  /** Aborts the stream. The request then fails with this code. */
  #abort(code: AppErrorCode): void {
    this.#forcedError = { code };
    this.#controller.abort(new AppError(code));
  }

  #finalizeCompleted(): void {
    if (this.#updateAssistant('complete')) {
      this.#finalize({ type: 'request-completed' });
      const { provider, kind, log } = this.#given;
      log.logInfo('chat.completed', { providerId: provider.id, durationMs: this.#durationMs(), requestKind: kind });
    } else this.#finalizeFailed({ code: 'HISTORY_WRITE_FAILED' });
  }

  #finalizeFailed(error: AppErrorPayload): void {
    const isStored = this.#updateAssistant('failed', error.code);
    this.#finalize({ type: 'request-failed', error: isStored ? error : { code: 'HISTORY_WRITE_FAILED' } });
  }

  /** Returns false when the reply could not be stored. */
  #updateAssistant(status: AssistantUpdateInput['status'], errorCode: AppErrorCode | null = null): boolean {
    const { target, clock, updateMessage, log } = this.#given;
    if (!target) return true;
    try {
      // The clock may have been set back since.
      const updatedAt = Math.max(clock.now(), target.createdAt);
      // A surrogate whose other half is still to come would be stored as a question mark.
      const content = this.#content.replace(/[\ud800-\udbff]$/, '');
      updateMessage({ messageId: target.messageId, content, status, updatedAt, errorCode });
      return true;
    } catch (error) {
      log.logError('chat.storeFailed', error, { status });
      return false;
    }
  }

  #finalize(
    end?: { type: 'request-completed' | 'request-cancelled' } | { type: 'request-failed'; error: AppErrorPayload },
  ): void {
    this.#isFinalized = true;
    this.#deadline.dispose();
    this.#clearCheckpointTimer();
    this.#given.release(this);
    const { id: requestId, kind } = this.#given;
    if (end) this.#given.emit({ ...end, requestId, conversationId: this.conversationId, kind, content: this.#content });
  }

  #clearCheckpointTimer(): void {
    this.#stopCheckpointTimer?.();
    this.#stopCheckpointTimer = undefined;
  }

  #durationMs(): number {
    return this.#given.clock.now() - this.#startedAt;
  }
}
