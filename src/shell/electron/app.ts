import { mkdirSync } from 'node:fs';
import { app } from 'electron';
import { Emitter } from '../../shared/emitter.ts';
import type { App, AppEvents } from '../desktop.ts';

const isMac = process.platform === 'darwin';

export const scriptMode = { ELECTRON_RUN_AS_NODE: '1' };

/**
 * From the sources, Electron has to be told what to run when the user logs in. Its documentation asks for quotes around
 * paths. Should it add some of its own as well, it would find nothing: only a path that needs them gets them.
 */
const loginItem = (appPath: string) =>
  app.isPackaged ? {} : { args: [appPath.includes(' ') ? `"${appPath}"` : appPath] };

export function electronApp(appPath: string, ready: Promise<void>): App {
  const events = new Emitter<AppEvents>();
  app.on('before-quit', (event) => events.emit('before-quit', event));
  for (const name of ['second-instance', 'window-all-closed', 'will-quit', 'activate'] as const) {
    (app as NodeJS.EventEmitter).on(name, () => events.emit(name));
  }
  return {
    on: events.on.bind(events),
    isPackaged: app.isPackaged,
    arguments: process.argv.slice(app.isPackaged ? 1 : 2),
    scriptModeEnvironment: scriptMode,
    whenReady: () => ready,
    getVersion: () => app.getVersion(),
    getLocale: () => app.getLocale(),
    getPreferredSystemLanguages: () => app.getPreferredSystemLanguages(),
    getSystemTimeZone() {
      // Node reads the time zone of the system again when TZ is deleted, even if it was not set.
      if (!process.env.TZ) delete process.env.TZ;
      return new Intl.DateTimeFormat().resolvedOptions().timeZone;
    },
    getPath: (name) => app.getPath(name),
    setPath(name, path) {
      mkdirSync(path, { recursive: true, mode: 0o700 });
      app.setPath(name, path);
    },
    getAppPath: () => appPath,
    requestSingleInstanceLock: () => app.requestSingleInstanceLock(),
    hasSandbox: () => true,
    getLoginItemSettings: () => app.getLoginItemSettings(loginItem(appPath)),
    setLoginItemSettings(settings) {
      // From the sources it needs an argument, which macOS does not take: it would start an empty Electron.
      if (app.isPackaged || !isMac) app.setLoginItemSettings({ ...settings, ...loginItem(appPath) });
    },
    quit: () => app.quit(),
    exit: (code) => app.exit(code),
  };
}
