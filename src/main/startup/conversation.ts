import { ConversationAdapter } from '../conversation/conversationAdapter.ts';
import { createConversationRuntime } from '../conversation/conversationRuntime.ts';
import { writePrivateFileAtomic } from '../conversation/markdownExport.ts';
import { createStreamChat } from '../conversation/providerStream.ts';
import { TemporaryConversations } from '../conversation/temporaryConversations.ts';
import { resolveE2ELocalProvider } from '../modelProviders/localProvider.ts';
import { requireThinkingControlFields } from '../modelProviders/thinkingControl.ts';
import type { Application } from './application.ts';

/** Connects the chat with the settings, the model providers and what the pet says unasked. */
export function connectConversation(application: Application): ConversationAdapter {
  const { desktop, run, log, config, framedWindows, features } = application;
  const { app, safeStorage } = desktop;
  const localProvider = resolveE2ELocalProvider(run.testSwitches);

  const temporary = new TemporaryConversations();
  return new ConversationAdapter({
    createRuntime: () =>
      createConversationRuntime({
        userDataDirectory: app.getPath('userData'),
        temporary,
        storage: safeStorage,
        getMode: () => config.getPublicConfig().chatHistoryMode,
        setMode: (mode) => config.setChatHistoryMode(mode),
        resolveProvider: () => localProvider ?? config.getActiveProvider(),
        getLanguage: () => config.resolveEffectiveLanguage(),
        getPersona: (language) => config.getPersona(language),
        getPetName: () => config.getShownPetName(),
        stream: createStreamChat(requireThinkingControlFields),
        recordUserChat: (promptId) => features.proactiveCompanion.recordUserChat(promptId),
        peekProactivePrompt: (promptId) => features.proactiveCompanion.peekPrompt(promptId),
        consumeProactivePrompt: (promptId) => features.proactiveCompanion.consumePrompt(promptId),
        log,
      }),
    openKey: async () => localProvider !== null || config.openActiveKey(),
    window: {
      open: () => framedWindows.openConversationWindow(),
      close: () => framedWindows.closeConversationWindow(),
    },
    writeMarkdown: (path, markdown) =>
      writePrivateFileAtomic(path, markdown, (error) => log.logError('conversation.exportFlushFailed', error)),
  });
}
