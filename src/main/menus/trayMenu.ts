import type { SettingsTarget } from '../../shared/channels/pet.ts';
import { appTexts } from '../../shared/i18n/app.ts';
import type { Language } from '../../shared/values.ts';
import type { Desktop, Tray } from '../../shell/desktop.ts';
import type { FeatureHandles } from '../ports/table.ts';

/** On macOS the title stands in for the picture. */
const pawPrints = ' \u{1F43E}';

export interface TrayActions {
  togglePetWindow(): void;
  openSettingsWindow(target?: SettingsTarget): void;
  requestUpdateCheck(): Promise<void>;
}

/** The way to everything while no window is open. */
export class TrayMenu {
  readonly #app: Desktop['app'];
  readonly #features: FeatureHandles;
  readonly #actions: TrayActions;
  readonly #tray: Tray;

  constructor(given: {
    desktop: Pick<Desktop, 'app' | 'tray'>;
    icon: Uint8Array;
    features: FeatureHandles;
    actions: TrayActions;
    language: Language;
  }) {
    this.#app = given.desktop.app;
    this.#features = given.features;
    this.#actions = given.actions;
    this.#tray = given.desktop.tray.create(given.icon);
    this.#tray.setTitle(pawPrints);
    this.#tray.on('click', () => this.#actions.togglePetWindow());
    this.rebuildTrayMenu(given.language);
  }

  rebuildTrayMenu(language: Language): void {
    const texts = appTexts[language];
    const { restScreen, conversation } = this.#features;
    this.#tray.setToolTip(texts.trayTooltip);
    this.#tray.setContextMenu([
      { label: texts.trayVersion(this.#app.getVersion()), enabled: false },
      { type: 'separator' },
      { label: texts.trayToggle, click: () => this.#actions.togglePetWindow() },
      { label: texts.trayRestScreen, click: () => this.#use(() => restScreen.toggle()) },
      { label: texts.trayConversation, click: () => this.#use(() => conversation.openWindow()) },
      { label: texts.trayCheckUpdate, click: () => this.#actions.requestUpdateCheck() },
      { label: texts.traySettings, click: () => this.#actions.openSettingsWindow() },
      { type: 'separator' },
      { label: texts.trayQuit, click: () => this.#app.quit() },
    ]);
  }

  /** Who wants a feature that is off is led to where it can be switched on. */
  async #use(use: () => unknown): Promise<void> {
    try {
      await use();
    } catch (error) {
      this.#actions.openSettingsWindow('agents');
      throw error;
    }
  }

  dispose(): void {
    this.#tray.destroy();
  }
}
