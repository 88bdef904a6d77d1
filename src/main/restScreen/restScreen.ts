import type { Clock } from '../../shared/clock.ts';
import { type Off, together } from '../../shared/emitter.ts';
import type { RestScreenState } from '../../shared/restScreen.ts';
import type { Language, RestScreenPreferences, ShortcutWorks } from '../../shared/values.ts';
import type { Desktop } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import { RestScreenController } from './restScreenController.ts';

const defaultAccelerator = 'CommandOrControl+Alt+L';

/** A key that is held down, or pressed twice in a hurry, counts once. */
const shortcutDebounceMs = 600;

export interface RestScreenGiven {
  desktop: Pick<Desktop, 'screen' | 'globalShortcut' | 'powerMonitor'>;
  pet: {
    captureAndHidePet(): boolean;
    restorePet(wasVisible: boolean): void;
    hidePetWindow(): void;
  };
  /** One for each display; they come and go together. */
  windows: {
    createRestScreenWindows(request: {
      hostDisplayId: number;
      language: Language;
      preferences: RestScreenPreferences;
      hasShortcut: boolean;
      onLost: () => void;
    }): Promise<void>;
    destroyRestScreenWindows(): Promise<void>;
    hideRestScreenWindows(): void;
    showRestScreenWindows(): void;
  };
  getLanguage(): Language;
  getPreferences(): RestScreenPreferences;
  /** A monotonic clock: when the system time is set back, the shortcut would be dead for as long. */
  clock: Pick<Clock, 'now'>;
  log: Log;
}

/**
 * Shows and ends the rest screen by shortcut, tray or button. It hides while the computer is locked and ends when the
 * displays change.
 */
export class RestScreen {
  readonly #given: RestScreenGiven;
  readonly #controller: RestScreenController;
  readonly #operations = new SerialQueue();
  readonly #listening: Off;
  readonly #registration: Promise<void>;
  /** Believed until the desktop has answered. */
  #shortcutWorks: ShortcutWorks = 'always';
  #lastPress = Number.NEGATIVE_INFINITY;

  constructor(given: RestScreenGiven) {
    this.#given = given;
    const { desktop, pet, windows, log } = given;
    this.#controller = new RestScreenController({
      captureAndHidePet: () => pet.captureAndHidePet(),
      restorePet: (wasVisible) => pet.restorePet(wasVisible),
      createWindows: (onLost) => this.#createWindows(onLost),
      destroyWindows: () => windows.destroyRestScreenWindows(),
      hideWindows: () => windows.hideRestScreenWindows(),
      showWindows: () => windows.showRestScreenWindows(),
      reportError: (error) => log.logError('restScreen.failedOpen', error),
    });
    this.#registration = this.#registerShortcut();
    const displaysChanged = () => void this.#controller.handleDisplayChange();
    this.#listening = together(
      desktop.powerMonitor.on('lock-screen', () => void this.#inTurn(() => this.#controller.systemLocked())),
      desktop.powerMonitor.on('unlock-screen', () => void this.#inTurn(() => this.#controller.systemUnlocked())),
      desktop.screen.on('display-added', displaysChanged),
      desktop.screen.on('display-removed', displaysChanged),
      desktop.screen.on('display-metrics-changed', (_, changed) => {
        if (changed.includes('bounds')) displaysChanged();
      }),
    );
  }

  get shortcutWorks(): ShortcutWorks {
    return this.#shortcutWorks;
  }

  isUp(): boolean {
    return this.#controller.getState() !== 'inactive';
  }

  requestRestScreenToggle(): Promise<RestScreenState> {
    return this.#inTurn(() => this.#controller.toggle());
  }

  requestRestScreenExit(): Promise<RestScreenState> {
    return this.#inTurn(() => this.#controller.exit());
  }

  async disposeRestScreen(): Promise<void> {
    this.#listening();
    await this.#registration;
    this.#given.desktop.globalShortcut.unregister(defaultAccelerator);
    await this.#inTurn(() => this.#controller.exit());
    await this.#given.windows.destroyRestScreenWindows();
  }

  #inTurn(operation: () => Promise<RestScreenState>): Promise<RestScreenState> {
    return this.#operations.run(operation);
  }

  #handleRestScreenShortcut(): void {
    const now = this.#given.clock.now();
    if (now - this.#lastPress < shortcutDebounceMs) return;
    this.#lastPress = now;
    void this.requestRestScreenToggle();
  }

  /** Another program may own the shortcut. Tray and button work all the same. */
  async #registerShortcut(): Promise<void> {
    const { desktop, log } = this.#given;
    const accelerator = defaultAccelerator;
    const failed = (error: unknown) => {
      this.#shortcutWorks = 'never';
      log.logError('restScreen.shortcutRegistrationFailed', error, { accelerator });
    };
    try {
      const pressed = () => this.#handleRestScreenShortcut();
      this.#shortcutWorks = await desktop.globalShortcut.register(accelerator, pressed);
      const shortcutRegistered = this.#shortcutWorks !== 'never';
      if (!shortcutRegistered) failed(new Error('快捷键已被占用'));
      log.logInfo('restScreen.initialized', { accelerator, shortcutRegistered });
    } catch (error) {
      failed(error);
    }
  }

  /** The display with the pointer is the one that the user looks at. */
  async #createWindows(onLost: () => void): Promise<void> {
    const { desktop, windows, pet, getLanguage, getPreferences } = this.#given;
    const cursor = await desktop.screen.getCursorScreenPoint();
    await windows.createRestScreenWindows({
      hostDisplayId: desktop.screen.getDisplayNearestPoint(cursor).id,
      language: getLanguage(),
      preferences: getPreferences(),
      // Its window has the keyboard, so there the keys work in a Wayland session too.
      hasShortcut: this.#shortcutWorks !== 'never',
      onLost,
    });
    // Something may have shown the pet meanwhile.
    pet.hidePetWindow();
  }
}
