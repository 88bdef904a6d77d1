/*
 * Builds the list of menu entries from the language and the present state of two features. That
 * state is read when the list is made, not when an entry is clicked, so a list kept for later can
 * be out of date. Clicks go to the feature handles, the given actions or the page of the window.
 */
import { appTexts } from '../../shared/i18n/app.ts';
import type { Language } from '../../shared/values.ts';
import type { DesktopWindow, MenuItem } from '../../shell/desktop.ts';
import type { FeatureHandles } from '../ports/table.ts';

/** What a right click on the pet offers. */
export function petContextMenu(given: {
  window: DesktopWindow;
  language: Language;
  conversation: FeatureHandles['conversation'];
  restScreen: FeatureHandles['restScreen'];
  actions: { openSettingsWindow(): void; hidePetWindow(): void; quit(): void };
}): MenuItem[] {
  // An entry that does not apply spreads an empty array and leaves no gap.
  const { window, conversation, restScreen, actions } = given;
  const texts = appTexts[given.language];
  return [
    ...(conversation.isAvailable()
      ? [{ label: texts.petMenuConversation, click: async () => conversation.openWindow() }]
      : []),
    // Only needed when the shortcut does not always work, since some panels show no tray.
    ...(restScreen.shortcutWorks() === 'always'
      ? []
      : [{ label: texts.trayRestScreen, click: async () => restScreen.toggle() }]),
    { label: texts.petMenuSettings, click: () => actions.openSettingsWindow() },
    { label: texts.petMenuReload, click: () => window.page.reload() },
    { type: 'separator' },
    { label: texts.petMenuHide, click: () => actions.hidePetWindow() },
    { label: texts.petMenuQuit, click: () => actions.quit() },
  ];
}
