import type { Push } from '../../shared/channels/calls.ts';
import type { SettingsTarget } from '../../shared/channels/pet.ts';
import { appTexts } from '../../shared/i18n/app.ts';
import type { Language } from '../../shared/values.ts';
import type { DesktopWindow } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { OpenWindows } from './openWindows.ts';

type FramedRole = 'settings' | 'chat';

/** The two ordinary windows: settings and conversation center. Each is there at most once. */
export class FramedWindows {
  readonly #windows: OpenWindows;
  readonly #push: Push;
  readonly #getLanguage: () => Language;
  readonly #log: Log;
  /** Where the settings page shall go as soon as it has loaded. */
  #pendingTarget: SettingsTarget | undefined;
  #settingsLoaded = false;

  constructor(given: { windows: OpenWindows; getLanguage: () => Language; log: Log }) {
    this.#windows = given.windows;
    this.#push = given.windows.push;
    this.#getLanguage = given.getLanguage;
    this.#log = given.log;
  }

  openSettingsWindow(target?: SettingsTarget): void {
    if (this.#bringForward('settings')) {
      if (target) this.#pendingTarget = target;
      if (this.#settingsLoaded) this.#navigate();
      return;
    }
    this.#settingsLoaded = false;
    this.#pendingTarget = target;
    const window = this.#windows.open('settings', {
      title: appTexts[this.#getLanguage()].settingsWindowTitle,
      width: 900,
      height: 680,
      minWidth: 760,
      minHeight: 580,
      maximizable: false,
      autoHideMenuBar: true,
    });
    window.page.on('did-finish-load', () => {
      this.#settingsLoaded = true;
      this.#navigate();
    });
    this.#showWhenReady(window);
  }

  openConversationWindow(): void {
    if (this.#bringForward('chat')) return;
    this.#showWhenReady(
      this.#windows.open('chat', {
        title: appTexts[this.#getLanguage()].conversationWindowTitle,
        width: 980,
        height: 700,
        minWidth: 760,
        minHeight: 560,
        autoHideMenuBar: true,
      }),
    );
  }

  closeConversationWindow(): void {
    this.#windows.find('chat')?.close();
  }

  retitleSettingsWindow(language: Language): void {
    this.#windows.find('settings')?.setTitle(appTexts[language].settingsWindowTitle);
  }

  retitleConversationWindow(language: Language): void {
    this.#windows.find('chat')?.setTitle(appTexts[language].conversationWindowTitle);
  }

  #bringForward(role: FramedRole): boolean {
    const window = this.#windows.find(role);
    window?.show();
    window?.focus();
    return window !== undefined;
  }

  #navigate(): void {
    if (this.#pendingTarget) this.#push('settings:navigate', this.#pendingTarget);
    this.#pendingTarget = undefined;
  }

  #showWhenReady(window: DesktopWindow): void {
    window.on('ready-to-show', () => window.show());
    this.#windows.forwardRendererConsole(window, `[${window.role}]`);
    // Without its page the window would stay empty. The next call opens a new one.
    window.page.on('render-process-gone', () => window.destroy());
    this.#windows.loadRendererPage(window).catch((error) => {
      if (window.isDestroyed()) return;
      this.#log.logError('window.loadFailed', error, { role: window.role });
      window.destroy();
    });
  }
}
