import type { Desktop } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { ConfigStore } from '../config/configStore.ts';
import { ConversationAdapter } from '../conversation/conversationAdapter.ts';
import { createConversationRuntime } from '../conversation/conversationRuntime.ts';
import { writePrivateFileAtomic } from '../conversation/markdownExport.ts';
import { createStreamChat } from '../conversation/providerStream.ts';
import type { ProactiveCompanionPort } from '../featurePorts.ts';
import { resolveE2ELocalProvider } from '../modelProviders/localProvider.ts';
import { requireThinkingControlFields } from '../modelProviders/thinkingControl.ts';
import type { FramedWindows } from '../windows/framedWindows.ts';
import type { Run } from './run.ts';

/** Free chat, connected with the settings, the model providers and whatever the pet says of its own accord. */
export function createConversation(given: {
  desktop: Desktop;
  run: Run;
  log: Log;
  config: ConfigStore;
  framedWindows: FramedWindows;
  /** As it is at the moment of each question. */
  getProactiveCompanion: () => ProactiveCompanionPort | undefined;
}): ConversationAdapter {
  const { desktop, run, log, config, framedWindows, getProactiveCompanion } = given;
  const { app, safeStorage } = desktop;
  const localProvider = resolveE2ELocalProvider(run.testSwitches);

  return new ConversationAdapter({
    createRuntime: () =>
      createConversationRuntime({
        userDataDirectory: app.getPath('userData'),
        storage: safeStorage,
        getMode: () => config.getPublicConfig().chatHistoryMode,
        setMode: (mode) => config.setChatHistoryMode(mode),
        resolveProvider: () => localProvider ?? config.getActiveProvider(),
        getLanguage: () => config.resolveEffectiveLanguage(),
        getPersona: (language) => config.getPersona(language),
        getPetName: () => config.getPetName(),
        stream: createStreamChat(requireThinkingControlFields),
        recordUserChat: (promptId) => getProactiveCompanion()?.recordUserChat(promptId),
        peekProactivePrompt: (promptId) => getProactiveCompanion()?.peekPrompt(promptId) ?? null,
        consumeProactivePrompt: (promptId) => getProactiveCompanion()?.consumePrompt(promptId),
        log,
      }),
    window: {
      open: () => framedWindows.openConversationWindow(),
      close: () => framedWindows.closeConversationWindow(),
    },
    writeMarkdown: (path, markdown) =>
      writePrivateFileAtomic(path, markdown, (error) => log.logError('conversation.exportFlushFailed', error)),
  });
}
