import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { encodePng } from '../../scripts/png.mjs';
import type {
  Desktop,
  DesktopWindow,
  Point,
  PowerEvents,
  Size,
  WindowEvents,
  WindowOptions,
} from '../../src/shell/desktop.ts';
import { until } from '../harness/until.ts';

/** A desktop under test, with the actions that only a user or a page can take on it. */
export interface Trial {
  desktop: Desktop;
  /** Path of the bridge script for windows whose pages the functions below control. */
  bridge: string;
  invoke(window: DesktopWindow, channel: string, ...args: unknown[]): Promise<unknown>;
  tell(window: DesktopWindow, channel: string, ...args: unknown[]): void;
  /** The page follows a link. */
  visit(window: DesktopWindow, url: string): void;
  /** A file name for which there is no page. */
  missingPage(window: DesktopWindow): string;
  /** Arguments of each message that the page got on the channel "news". */
  heard(window: DesktopWindow): unknown[][];
  pointAt(place: Point): Promise<void>;
  /** The user gives the primary display another size. */
  resizeDisplay(size: Size): Promise<void>;
  clickTray(): Promise<void>;
  /** Waits until the menu has this entry. */
  openTray(label: string): Promise<void>;
  /** In the menu that was opened last. */
  chooseInTray(label: string): Promise<void>;
  /** The newest one. */
  clickNotification(): Promise<void>;
  dismissNotification(): Promise<void>;
  power(event: keyof PowerEvents): Promise<void>;
  pressShortcut(accelerator: string): Promise<void>;
  /** In the dialog of this title. */
  pressEscape(title: string): Promise<void>;
  end(): Promise<void>;
}

const icon = encodePng(1, 1, Uint8Array.of(90, 160, 120));

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** Long enough for an event that must not come. */
const settled = () => wait(300);

/** Tests what the application expects of every desktop. */
export function desktopContract(open: () => Promise<Trial>): void {
  let trial: Trial;
  let desktop: Desktop;
  const opened: DesktopWindow[] = [];
  beforeAll(async () => {
    trial = await open();
    desktop = trial.desktop;
    await desktop.app.whenReady();
  });
  afterEach(() => {
    for (const window of opened.splice(0)) window.destroy();
  });
  afterAll(() => trial?.end());

  /** Opens a window and records its events. */
  async function openWindow(options: Partial<WindowOptions> = {}, file = 'trial.html') {
    const window = desktop.windows.create({
      role: 'trial',
      bridge: trial.bridge,
      title: 'Trial',
      width: 300,
      height: 200,
      ...options,
    });
    opened.push(window);
    const events: string[] = [];
    const names: (keyof WindowEvents)[] = [
      'ready-to-show',
      'show',
      'hide',
      'focus',
      'blur',
      'move',
      'resize',
      'closed',
    ];
    for (const name of names) window.on(name, () => events.push(name));
    await window.page.loadFile(file);
    await until('the window to be ready', () => events.includes('ready-to-show'));
    events.length = 0;
    return { window, events };
  }

  test('a window is born hidden in the middle, changes at once, and tells each change once', async () => {
    const { window, events } = await openWindow();
    const { workArea } = desktop.screen.getPrimaryDisplay();
    expect(window.getBounds()).toEqual({
      x: workArea.x + (workArea.width - 300) / 2,
      y: workArea.y + (workArea.height - 200) / 2,
      width: 300,
      height: 200,
    });
    expect([window.isVisible(), window.isFocused(), window.isDestroyed()]).toEqual([false, false, false]);
    window.showInactive();
    expect(window.isVisible()).toBe(true);
    expect(events).toEqual([]);
    window.showInactive();
    window.setBounds({ x: -40, y: 60, width: 300, height: 200 });
    expect(window.getBounds()).toEqual({ x: -40, y: 60, width: 300, height: 200 });
    window.setPosition(-40, 60);
    window.setBounds({ x: -40, y: 60, width: 320, height: 240 });
    await until('the window to tell of it', () => events.length >= 3);
    await settled();
    expect(window.getBounds()).toEqual({ x: -40, y: 60, width: 320, height: 240 });
    expect(events).toEqual(['show', 'move', 'resize']);
    window.hide();
    await until('the window to hide', () => events.length > 3);
    await settled();
    expect(events.slice(3)).toEqual(['hide']);
  });

  test('a window that changed while it was hidden comes back as it was told, and nobody is said to have moved it', async () => {
    const { window, events } = await openWindow({ x: 300, y: 319 });
    window.showInactive();
    window.setBounds({ x: 300, y: 100, width: 300, height: 419 });
    await settled();
    window.hide();
    window.setBounds({ x: 300, y: 319, width: 300, height: 200 });
    await settled();
    window.showInactive();
    // Within a second, the desktop blames a wrong place on a slow window manager; later, on the user.
    await wait(1300);
    await until('all that happened', () => events.length >= 7);
    expect(window.getBounds()).toEqual({ x: 300, y: 319, width: 300, height: 200 });
    expect(events).toEqual(['show', 'move', 'resize', 'hide', 'move', 'resize', 'show']);
  });

  test('the focus wanders from window to window', async () => {
    const first = await openWindow();
    const second = await openWindow({ x: 20, y: 20 });
    first.window.show();
    await until('the first window to have the focus', () => first.window.isFocused());
    second.window.showInactive();
    await settled();
    expect([first.window.isFocused(), second.window.isFocused()]).toEqual([true, false]);
    second.window.focus();
    await until('the second window to have the focus', () => second.window.isFocused());
    await until('the first window to lose it', () => !first.window.isFocused());
    second.window.hide();
    await until('a hidden window to lose it', () => !second.window.isFocused());
    await until('the first window to have it back', () => first.window.isFocused());
    second.window.showInactive();
    await settled();
    expect([first.window.isFocused(), second.window.isFocused()]).toEqual([true, false]);
    expect(first.events.slice(0, 3)).toEqual(['show', 'focus', 'blur']);
    expect(second.events.slice(0, 2)).toEqual(['show', 'focus']);
  });

  test('a window that is gone takes every call, and the last one is told', async () => {
    let allClosed = 0;
    const off = desktop.app.on('window-all-closed', () => allClosed++);
    const one = await openWindow();
    const other = await openWindow();
    one.window.close();
    await until('the window to close', () => one.events.includes('closed'));
    expect([one.window.isDestroyed(), allClosed]).toEqual([true, 0]);
    other.window.destroy();
    expect(other.window.isDestroyed()).toBe(true);
    await until('the last window to be told', () => allClosed === 1);
    const { window, events } = other;
    window.show();
    window.setPosition(1, 1);
    window.setTitle('Ghost');
    window.close();
    window.destroy();
    window.page.send('news');
    await settled();
    expect([window.isVisible(), events, allClosed]).toEqual([false, ['closed'], 1]);
    off();
  });

  test('pages ask, tell and hear', async () => {
    const { window } = await openWindow();
    const { ipc } = desktop;
    const told: unknown[][] = [];
    const ends = [
      ipc.handle('double', ({ sender, fromMainFrame }, number) => [
        sender === window.page,
        fromMainFrame,
        Number(number) * 2,
      ]),
      ipc.handle('refuse', async () => {
        throw new Error('not today');
      }),
      ipc.on('count', (_, ...args) => told.push(args)),
    ];
    expect(await trial.invoke(window, 'double', 21)).toEqual([true, true, 42]);
    await expect(trial.invoke(window, 'refuse')).rejects.toThrow(/^not today$/);
    await expect(trial.invoke(window, 'nobody')).rejects.toThrow();
    for (let number = 0; number < 20; number++) trial.tell(window, 'count', number, undefined, { deep: [null] });
    await until('the last message', () => told.length === 20);
    expect(told).toEqual(Array.from({ length: 20 }, (_, number) => [number, undefined, { deep: [null] }]));
    // U+2028 ends a line in some programs. It must not split the message, which travels as one line.
    window.page.send('news', 'first', { name: '绒绒团\u2028' });
    window.page.send('news', 'second');
    await until('the page to hear', () => trial.heard(window).length === 2);
    expect(trial.heard(window)).toEqual([['first', { name: '绒绒团\u2028' }], ['second']]);
    for (const end of ends) end();
    await expect(trial.invoke(window, 'double', 21)).rejects.toThrow();
  });

  test('a page goes only where the application lets it go, and its window is new only once', async () => {
    const { window, events } = await openWindow();
    const asked: string[] = [];
    const home = window.page.getURL();
    expect(`${new URL('.', home).href}trial.html`).toBe(home);
    window.page.guardNavigation((url) => {
      asked.push(url);
      return url.endsWith('?again');
    });
    trial.visit(window, 'https://example.org/');
    await until('the guard to be asked', () => asked.length === 1);
    await settled();
    expect(window.page.getURL()).toBe(home);
    trial.visit(window, `${home}?again`);
    await until('the page to move on', () => window.page.getURL() === `${home}?again`);
    expect(asked).toEqual(['https://example.org/', `${home}?again`]);
    await window.page.loadFile('trial.html', { query: { name: '莓果果 &', display: '2' } });
    expect(Object.fromEntries(new URL(window.page.getURL()).searchParams)).toEqual({ name: '莓果果 &', display: '2' });
    await expect(window.page.loadFile(trial.missingPage(window))).rejects.toThrow();
    expect(events).toEqual([]);
  });

  test('displays are known, and so is the place of the pointer', async () => {
    const { screen } = desktop;
    const primary = screen.getPrimaryDisplay();
    expect(screen.getAllDisplays()).toContainEqual(primary);
    expect(Number.isInteger(primary.id)).toBe(true);
    const { x, y, width, height } = primary.bounds;
    expect(screen.getDisplayNearestPoint({ x: x - 500, y: y + height + 500 })).toEqual(primary);
    expect(screen.getDisplayMatching({ x: x + width - 10, y, width: 500, height: 10 })).toEqual(primary);
    await trial.pointAt({ x: 123, y: 45 });
    expect(await screen.getCursorScreenPoint()).toEqual({ x: 123, y: 45 });
  });

  test('a display that changes says so', async () => {
    const { screen } = desktop;
    const { id, bounds } = screen.getPrimaryDisplay();
    // Some desktops report both changes in one event, others in two.
    const news = new Set<string>();
    const off = screen.on('display-metrics-changed', (display, changed) => {
      for (const what of changed) news.add(`${what} of ${display.id}`);
    });
    await trial.resizeDisplay({ width: 1024, height: 768 });
    await until('the news', () => news.size === 2);
    expect([...news].sort()).toEqual([`bounds of ${id}`, `workArea of ${id}`]);
    expect(screen.getPrimaryDisplay().bounds).toEqual({ x: 0, y: 0, width: 1024, height: 768 });
    off();
    news.clear();
    await trial.resizeDisplay(bounds);
    await until('the old size', () => screen.getPrimaryDisplay().bounds.width === bounds.width);
    expect(news.size).toBe(0);
  });

  test('the icon in the panel takes clicks and has a menu that can be replaced', async () => {
    const tray = desktop.tray.create(icon);
    const heard: string[] = [];
    const choose = (label: string) => ({ label, click: () => heard.push(label) });
    tray.on('click', () => heard.push('click'));
    tray.setToolTip('Trial');
    tray.setContextMenu([choose('Feed_me'), { type: 'separator' }, choose('Pat')]);
    await trial.clickTray();
    await trial.openTray('Feed_me');
    await trial.chooseInTray('Feed_me');
    tray.setContextMenu([choose('Good night')]);
    await trial.openTray('Good night');
    await trial.chooseInTray('Good night');
    // A click counts for the menu that is open, also when the application has replaced it since.
    await trial.openTray('Good night');
    tray.setContextMenu([choose('Quit')]);
    await settled();
    await trial.chooseInTray('Good night');
    await until('all choices', () => heard.length === 4);
    expect(heard).toEqual(['click', 'Feed_me', 'Good night', 'Good night']);
    tray.destroy();
  });

  test('notifications are clicked, put away by the user and closed by the program', async () => {
    const { notifications } = desktop;
    await until('the notification server', () => notifications.isSupported());
    const heard: string[] = [];
    const show = (title: string) => {
      const notification = notifications.show({ id: title, title, body: 'Drink <b>water</b>' });
      notification.on('click', () => heard.push(`${title} clicked`));
      notification.on('close', () => heard.push(`${title} closed`));
      return notification;
    };
    show('first');
    await trial.clickNotification();
    await trial.dismissNotification();
    await until('the first one to end', () => heard.length === 2);
    show('second').close();
    await until('the second one to end', () => heard.length === 3);
    expect(heard).toEqual(['first clicked', 'first closed', 'second closed']);
  });

  test('sleep and lock are told to those who listen', async () => {
    const heard: string[] = [];
    const events = ['suspend', 'resume', 'lock-screen', 'unlock-screen'] as const;
    const ends = events.map((event) => desktop.powerMonitor.on(event, () => heard.push(event)));
    for (const [index, event] of events.entries()) {
      await trial.power(event);
      await until(`the news of ${event}`, () => heard.length > index);
    }
    expect(heard).toEqual(events);
    for (const end of ends) end();
    await trial.power('suspend');
    await settled();
    expect(heard).toHaveLength(events.length);
  });

  test('secrets come back as they were, and look like nothing', async () => {
    const { safeStorage } = desktop;
    expect(await safeStorage.isAsyncEncryptionAvailable()).toBe(true);
    expect(safeStorage.isEncryptionAvailable()).toBe(true);
    const text = `a long secret ${'梵特尔'.repeat(150_000)}`;
    const sealed = await safeStorage.encryptStringAsync(text);
    expect(Buffer.from(sealed).includes('a long secret')).toBe(false);
    expect(safeStorage.decryptString(sealed) === text).toBe(true);
    expect(await safeStorage.decryptStringAsync(safeStorage.encryptString(''))).toMatchObject({ result: '' });
    expect(() => safeStorage.decryptString(Uint8Array.of(1, 2, 3))).toThrow();
  });

  test('a shortcut belongs to one at a time', async () => {
    const { globalShortcut } = desktop;
    const shortcut = 'CommandOrControl+Alt+L';
    let pressed = 0;
    expect(await globalShortcut.register(shortcut, () => pressed++)).toBe('always');
    expect(await globalShortcut.register(shortcut, () => {})).toBe('never');
    await trial.pressShortcut(shortcut);
    await until('the shortcut', () => pressed === 1);
    globalShortcut.unregister(shortcut);
    await trial.pressShortcut(shortcut);
    await settled();
    expect(pressed).toBe(1);
    expect(await globalShortcut.register(shortcut, () => {})).toBe('always');
    globalShortcut.unregister(shortcut);
  });

  test('Escape cancels every dialog', async () => {
    const { dialog } = desktop;
    const { window } = await openWindow();
    window.show();
    const box = dialog.showMessageBox(window, {
      type: 'warning',
      title: 'Sure?',
      message: 'Really?',
      buttons: ['No', 'Yes', 'Later'],
      defaultId: 1,
      cancelId: 2,
    });
    await trial.pressEscape('Sure?');
    expect(await box).toBe(2);
    const save = dialog.showSaveDialog(null, { title: 'Keep it', defaultPath: 'notes.md' });
    await trial.pressEscape('Keep it');
    expect(await save).toBe(null);
    const folder = dialog.showOpenFolderDialog(window, { title: 'Where to?' });
    await trial.pressEscape('Where to?');
    expect(await folder).toBe(null);
  });

  test('a quit can be held back and repeated', () => {
    const { app } = desktop;
    const events: string[] = [];
    let hold = true;
    const ends = [
      app.on('before-quit', (event) => {
        events.push('before-quit');
        if (hold) event.preventDefault();
      }),
      app.on('will-quit', () => events.push('will-quit')),
    ];
    app.quit();
    expect(events).toEqual(['before-quit']);
    hold = false;
    app.quit();
    expect(events).toEqual(['before-quit', 'before-quit', 'will-quit']);
    for (const end of ends) end();
  });
}
