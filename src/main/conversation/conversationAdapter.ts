import type {
  ChatSendRequest,
  ConversationListRequest,
  HistoryModeRequest,
  MessagePageRequest,
} from '../../shared/channels/conversation.ts';
import type { ChatSendResult, ConversationEvent, HistoryStorageStatus } from '../../shared/conversation.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { ConversationPort } from '../featurePorts.ts';

/** What a running conversation center consists of. */
export interface ConversationRuntimeBundle {
  service: Pick<
    ConversationPort,
    | 'isBusy'
    | 'hasActiveProvider'
    | 'subscribe'
    | 'getSnapshot'
    | 'listConversations'
    | 'getMessages'
    | 'createDraft'
    | 'send'
    | 'sendFromChannel'
    | 'introduce'
    | 'cancel'
    | 'getConversationTitle'
    | 'deleteConversation'
  > & { prepareMarkdownExport(conversationId: string): { suggestedFileName: string; markdown: string } };
  storage: Pick<
    ConversationPort,
    'setMode' | 'clearAll' | 'useTemporaryFallback' | 'disablePreservingHistory' | 'disableAndClear'
  > & { getStatus(): HistoryStorageStatus; shutdown(): void };
}

interface ConversationWindow {
  open(): void;
  close(): void | Promise<void>;
}

interface Running extends ConversationRuntimeBundle {
  unsubscribe: Off;
}

/** Free chat as a feature that can be switched off. Its listeners stay when it goes and comes back. */
export class ConversationAdapter implements ConversationPort {
  readonly #openKey: () => Promise<boolean>;
  readonly #window: ConversationWindow;
  readonly #writeMarkdown: (path: string, markdown: string) => void | Promise<void>;
  readonly #listeners = new Emitter<{ event: [ConversationEvent]; availability: [boolean] }>();
  readonly #feature: SwitchableFeature<Running>;

  constructor(given: {
    createRuntime: () => Promise<ConversationRuntimeBundle>;
    /** False when the key of the model provider cannot be opened. The user may be asked first. */
    openKey: () => Promise<boolean>;
    window: ConversationWindow;
    writeMarkdown: (path: string, markdown: string) => void | Promise<void>;
  }) {
    this.#openKey = given.openKey;
    this.#window = given.window;
    this.#writeMarkdown = given.writeMarkdown;
    this.#feature = new SwitchableFeature({
      start: async () => {
        const { service, storage } = await given.createRuntime();
        return { service, storage, unsubscribe: service.subscribe((event) => this.#listeners.emit('event', event)) };
      },
      onStarted: () => this.#listeners.emit('availability', true),
      stop: (running) => this.#stop(running),
      unavailable: '对话中心运行时不可用',
    });
  }

  setReady(): Promise<void> {
    return this.#feature.setReady();
  }

  setActive(active: boolean): Promise<void> {
    return this.#feature.setActive(active);
  }

  isAvailable(): boolean {
    return this.#feature.running !== undefined;
  }

  isBusy(): boolean {
    return this.#feature.running?.service.isBusy() ?? false;
  }

  hasActiveProvider(): boolean {
    return this.#feature.running?.service.hasActiveProvider() ?? false;
  }

  subscribe(listener: (event: ConversationEvent) => void): Off {
    // A copy for each, so that no listener can change what the next one hears.
    return this.#listeners.on('event', (event) => listener(structuredClone(event)));
  }

  subscribeAvailability(listener: (available: boolean) => void): Off {
    return this.#listeners.on('availability', listener);
  }

  openWindow() {
    this.#feature.current();
    this.#window.open();
  }

  getSnapshot() {
    return this.#service.getSnapshot();
  }

  listConversations(request: ConversationListRequest = {}) {
    return this.#service.listConversations(structuredClone(request));
  }

  getMessages(request: MessagePageRequest) {
    return this.#service.getMessages(structuredClone(request));
  }

  createDraft() {
    return this.#service.createDraft();
  }

  send(text: string, options: Pick<ChatSendRequest, 'conversationId' | 'proactivePromptId'> = {}) {
    return this.#withKey(() => this.#service.send(text, structuredClone(options)));
  }

  sendFromChannel(text: string, options: Parameters<ConversationPort['sendFromChannel']>[1]) {
    return this.#withKey(() => this.#service.sendFromChannel(text, structuredClone(options)));
  }

  introduce(prompt: string) {
    return this.#withKey(() => this.#service.introduce(prompt));
  }

  cancel(requestId: string) {
    return this.#service.cancel(requestId);
  }

  getConversationTitle(conversationId: string) {
    return this.#service.getConversationTitle(conversationId);
  }

  deleteConversation(conversationId: string) {
    return this.#service.deleteConversation(conversationId);
  }

  getStorageStatus() {
    return this.#storage.getStatus();
  }

  setMode(request: HistoryModeRequest) {
    return this.#storage.setMode(structuredClone(request));
  }

  clearAll() {
    return this.#storage.clearAll();
  }

  useTemporaryFallback() {
    return this.#storage.useTemporaryFallback();
  }

  disablePreservingHistory() {
    return this.#storage.disablePreservingHistory();
  }

  disableAndClear() {
    return this.#storage.disableAndClear();
  }

  getExportMetadata(conversationId: string) {
    const { suggestedFileName } = this.#service.prepareMarkdownExport(conversationId);
    return { suggestedFileName };
  }

  async exportMarkdown(conversationId: string, destination: string): Promise<void> {
    await this.#writeMarkdown(destination, this.#service.prepareMarkdownExport(conversationId).markdown);
  }

  /** What is said while the user opens the system's secret store waits for that. */
  async #withKey(ask: () => ChatSendResult | Promise<ChatSendResult>): Promise<ChatSendResult> {
    this.#feature.current();
    return (await this.#openKey()) ? ask() : { ok: false, error: { code: 'API_KEY_LOCKED' } };
  }

  get #service() {
    return this.#feature.current().service;
  }

  get #storage() {
    return this.#feature.current().storage;
  }

  async #stop({ storage, unsubscribe }: Running): Promise<void> {
    this.#listeners.emit('availability', false);
    unsubscribe();
    try {
      await this.#window.close();
    } finally {
      storage.shutdown();
    }
  }
}
