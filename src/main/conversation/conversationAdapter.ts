import type { ChatSendResult, ConversationEvent } from '../../shared/conversation.ts';
import { Emitter } from '../../shared/emitter.ts';
import { featureFailures } from '../../shared/i18n/failures.ts';
import { asOne } from '../base/asOne.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { Port } from '../ports/table.ts';
import type { HistoryStorageController } from './historyStorageController.ts';
import type { ConversationService } from './service.ts';

type ConversationPort = Port<'conversation'>;

/** What a running conversation center consists of. */
export interface ConversationRuntimeBundle {
  service: ConversationService;
  storage: HistoryStorageController;
}

/** Free chat as a feature that can be switched off. Listeners stay subscribed meanwhile. */
export class ConversationAdapter extends SwitchableFeature<ConversationPort & { end(): Promise<void> }> {
  constructor(given: {
    createRuntime: () => Promise<ConversationRuntimeBundle>;
    /** Returns false when the API key cannot be decrypted. May ask the user to unlock the system's secret store. */
    openKey: () => Promise<boolean>;
    window: { open(): void; close(): void | Promise<void> };
    writeMarkdown: (path: string, markdown: string) => void | Promise<void>;
  }) {
    const listeners = new Emitter<{ event: [ConversationEvent] }>();
    const always: Pick<ConversationPort, 'subscribe' | 'subscribeAvailability'> = {
      // A copy for each, so that no listener can change what the next one hears.
      subscribe: (listener) => listeners.on('event', (event) => listener(structuredClone(event))),
      subscribeAvailability: (listener) => this.onRunningChanged(listener),
    };
    super({
      always,
      async start() {
        const { service, storage } = await given.createRuntime();
        const unsubscribe = service.subscribe((event) => listeners.emit('event', event));
        let isOver = false;
        /** Messages wait while the user unlocks the system's secret store. */
        const withKey = async (ask: () => ChatSendResult | Promise<ChatSendResult>): Promise<ChatSendResult> => {
          const isOpen = await given.openKey();
          if (isOpen) await storage.openLate();
          if (isOver) throw new Error(featureFailures.conversation.said);
          return isOpen ? ask() : { ok: false, error: { code: 'API_KEY_LOCKED' } };
        };
        const here = {
          ...always,
          isAvailable: () => true,
          openWindow: () => given.window.open(),
          send: (...said: Parameters<ConversationPort['send']>) => withKey(() => service.send(...said)),
          sendFromChannel: (...said: Parameters<ConversationPort['sendFromChannel']>) =>
            withKey(() => service.sendFromChannel(...said)),
          introduce: (prompt: string) => withKey(() => service.introduce(prompt)),
          getStorageStatus: () => storage.getStatus(),
          getExportMetadata(conversationId: string) {
            const { suggestedFileName } = service.prepareMarkdownExport(conversationId);
            return { suggestedFileName };
          },
          exportMarkdown: async (conversationId: string, destination: string) =>
            given.writeMarkdown(destination, service.prepareMarkdownExport(conversationId).markdown),
          async end() {
            isOver = true;
            unsubscribe();
            try {
              await given.window.close();
            } finally {
              storage.shutdown();
            }
          },
        };
        return asOne(here, service, storage);
      },
      stop: (running) => running.end(),
    });
  }
}
