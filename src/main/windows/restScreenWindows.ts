import type { Clock } from '../../shared/clock.ts';
import type { Language, RestScreenPreferences } from '../../shared/values.ts';
import type { Desktop, DesktopWindow, Display, Rectangle } from '../../shell/desktop.ts';
import type { PageWindows } from '../base/pageWindows.ts';

/** How long the desktop needs after a window has left full screen. */
const settlingMilliseconds = 220;

interface RestScreenWindowEntry {
  window: DesktopWindow;
  /** The window that takes the focus. */
  host: boolean;
  bounds: Rectangle;
}

export interface RestScreenRequest {
  hostDisplayId: number;
  language: Language;
  preferences: RestScreenPreferences;
  /** Whether the keyboard shortcut can end it. */
  hasShortcut: boolean;
  /** Called when a window crashes or is closed from outside. */
  onLost: () => void;
}

/** One window over every display. The set comes and goes as a whole. */
export class RestScreenWindows {
  readonly #screen: Pick<Desktop['screen'], 'getAllDisplays'>;
  readonly #windows: PageWindows;
  readonly #clock: Clock;
  #entries = new Map<number, RestScreenWindowEntry>();

  constructor(given: { screen: Pick<Desktop['screen'], 'getAllDisplays'>; windows: PageWindows; clock: Clock }) {
    this.#screen = given.screen;
    this.#windows = given.windows;
    this.#clock = given.clock;
  }

  async createRestScreenWindows(request: RestScreenRequest): Promise<void> {
    await this.destroyRestScreenWindows();
    const displays = this.#screen.getAllDisplays();
    const host = displays.find(({ id }) => id === request.hostDisplayId) ?? displays[0];
    if (!host) throw new Error('没有可用于陪伴休息屏的显示器');
    const startedAt = this.#clock.now();
    // The page of a lost window may never finish loading.
    const loss = Promise.withResolvers<never>();
    const onLost = () => {
      loss.reject(new Error('A window of the rest screen was lost'));
      request.onLost();
    };
    const open = (display: Display) => this.#open(display, display === host, startedAt, { ...request, onLost });
    try {
      await Promise.race([Promise.all(displays.map(open)), loss.promise]);
    } catch (error) {
      await this.destroyRestScreenWindows();
      throw error;
    }
    this.showRestScreenWindows();
  }

  /** The host comes last, so that it keeps the focus. */
  #inOrder() {
    return [...this.#entries.values()].sort((a, b) => Number(a.host) - Number(b.host));
  }

  showRestScreenWindows(): void {
    for (const { window, host, bounds } of this.#inOrder()) {
      if (window.isDestroyed()) continue;
      window.setBounds(bounds);
      if (host) window.show();
      else window.showInactive();
      window.setSimpleFullScreen(true);
      window.setBounds(bounds);
    }
  }

  hideRestScreenWindows(): void {
    for (const { window } of this.#entries.values()) if (!window.isDestroyed()) window.hide();
  }

  async destroyRestScreenWindows(): Promise<void> {
    // On macOS each window restores the menu bar as it found it, so they close in reverse order.
    const windows = this.#inOrder()
      .map(({ window }) => window)
      .filter((window) => !window.isDestroyed())
      .reverse();
    this.#entries = new Map();
    const leaving = windows.filter((window) => window.isSimpleFullScreen());
    for (const window of windows) {
      if (leaving.includes(window)) window.setSimpleFullScreen(false);
      window.destroy();
    }
    if (leaving.length > 0) await new Promise<void>((done) => void this.#clock.after(settlingMilliseconds, done));
  }

  async #open(display: Display, host: boolean, startedAt: number, request: RestScreenRequest): Promise<void> {
    const { id, bounds } = display;
    const window = this.#windows.open('rest-screen', {
      ...bounds,
      title: 'Vantrel Pal · Companion Rest Screen',
      backgroundColor: '#28224c',
      frame: false,
      resizable: false,
      movable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: process.platform === 'darwin',
      simpleFullscreen: true,
      skipTaskbar: true,
      hasShadow: false,
      autoHideMenuBar: true,
      hiddenInMissionControl: true,
    });
    this.#entries.set(id, { window, host, bounds });
    window.setAlwaysOnTop(true, 'screen-saver');
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true });
    window.setBounds(bounds);

    // Events of windows that were already replaced do not count.
    const entries = this.#entries;
    const lost = () => {
      if (this.#entries === entries) request.onLost();
    };
    window.on('unresponsive', lost);
    window.page.on('render-process-gone', lost);
    window.on('closed', () => {
      entries.delete(id);
      lost();
    });
    this.#windows.forwardRendererConsole(window, `[rest-screen:${id}]`);

    const { mode, fixedSceneId, enabledSceneIds } = request.preferences;
    await this.#windows.loadRendererPage(window, {
      displayId: String(id),
      host: host ? '1' : '0',
      lang: request.language,
      sessionStartedAt: String(startedAt),
      restScreenMode: mode,
      restScreenFixedSceneId: fixedSceneId,
      // A scene that is chosen alone is shown also when it is left out of the rotation.
      restScreenEnabledSceneIds: mode === 'fixed' ? fixedSceneId : enabledSceneIds.join(','),
      ...(request.hasShortcut ? {} : { shortcut: '0' }),
    });
  }
}
