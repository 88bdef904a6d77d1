import { companionCalls } from '../ipc/companionCalls.ts';
import { configCalls } from '../ipc/configCalls.ts';
import { conversationCalls } from '../ipc/conversationCalls.ts';
import { integrationCalls } from '../ipc/integrationCalls.ts';
import { forwardFeatureEvents, passedCalls } from '../ipc/passedCalls.ts';
import { archiveCalls, petCalls, windowCalls } from '../ipc/petCalls.ts';
import { registerIpcHandlers } from '../ipc/registerIpcHandlers.ts';
import { updateCalls } from '../ipc/updateCalls.ts';
import { petHider } from '../menus/hidePet.ts';
import { petContextMenu } from '../menus/petContextMenu.ts';
import { testProviderConnection } from '../modelProviders/connectionCheck.ts';
import { providerPresets } from '../modelProviders/presets.ts';
import { assertThinkingModelSupported } from '../modelProviders/thinkingControl.ts';
import type { Application } from './application.ts';
import type { StartStep } from './startSequence.ts';

/** Registers the handlers for calls of the pages. Calls wait until all features are connected. */
export const registerPageCalls: StartStep<Application> = (application) => {
  const { desktop, log, config, windows, framedWindows, pet, push, features, getLanguage } = application;
  const openSettingsWindow = framedWindows.openSettingsWindow.bind(framedWindows);
  const hidePet = petHider({ desktop, getLanguage, hidePetWindow: () => pet.hidePetWindow() });
  registerIpcHandlers({
    ipc: desktop.ipc,
    senderOf: (event) => windows.senderOf(event),
    ready: application.connected.promise,
    handlers: {
      ...passedCalls(features),
      ...configCalls({
        desktop,
        config,
        providers: { providerPresets, assertThinkingModelSupported, testProviderConnection },
        features,
        push,
        getLogDirectory: () => log.getLogDirectory(),
        onLanguageChanged: (language) => application.languageChanges.emit('changed', language),
      }),
      ...petCalls({
        config,
        pet,
        push,
        showContextMenu: (window) =>
          window.popUpMenu(
            petContextMenu({
              window,
              language: getLanguage(),
              conversation: features.conversation,
              restScreen: features.restScreen,
              actions: {
                openSettingsWindow: () => openSettingsWindow(),
                hidePetWindow: () => void hidePet(window),
                quit: () => desktop.app.quit(),
              },
            }),
          ),
      }),
      ...windowCalls({ config, pet, openSettingsWindow }),
      ...archiveCalls({ config, pet, features, push, log }),
      ...conversationCalls({ dialog: desktop.dialog, config, features, log }),
      ...companionCalls({ config, features }),
      ...integrationCalls({ features, desktop }),
      ...updateCalls({ app: desktop.app, updater: application.updater }),
    },
  });
};

/** News is passed on before the first call is answered, so that a page misses none after its first question. */
export const answerPageCalls: StartStep<Application> = ({ features, push, connected }) => {
  forwardFeatureEvents(features, push);
  connected.resolve();
};
