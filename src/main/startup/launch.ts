import { systemClock } from '../../shared/clock.ts';
import type { App, Desktop } from '../../shell/desktop.ts';
import type { Environment } from '../base/userEnvironment.ts';
import { pluginAssetScheme } from '../characterImages/pluginAssetProtocolHandler.ts';
import { DiagnosticLog, detectPriorLaunch } from '../diagnosticLog/diagnosticLog.ts';
import { composeApplication } from './application.ts';
import { arePluginsFetched } from './featureResources.ts';
import { prepareRun } from './run.ts';
import { StartSequence } from './startSequence.ts';
import { startSteps } from './steps.ts';

/** The events of `process` for errors that nobody has caught. */
export interface ProcessEvents {
  on(event: 'uncaughtException' | 'unhandledRejection', listener: (error: unknown) => void): unknown;
}

/** Runs the application, from the lock for a single instance to the orderly end. */
export async function launch(desktop: Desktop, environment: Environment, process?: ProcessEvents): Promise<void> {
  const { app, protocol } = desktop;
  const log = new DiagnosticLog({ clock: systemClock });
  protocol.registerSchemesAsPrivileged([
    {
      scheme: pluginAssetScheme,
      privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true },
    },
  ]);
  process?.on('uncaughtException', (error) => {
    console.error('[main] 未捕获异常（已拦截，避免整个应用崩溃）：', error);
    log.logError('main.uncaughtException', error);
  });
  process?.on('unhandledRejection', (error) => {
    console.error('[main] 未处理的 Promise 拒绝：', error);
    log.logError('main.unhandledRejection', error);
  });
  const run = prepareRun(desktop, environment);

  if (!app.requestSingleInstanceLock()) {
    app.quit();
    return;
  }
  const sequence = new StartSequence({ log, clock: systemClock });
  quitInOrder(app, () => sequence.stop());
  // The pet stays when its last window closes. Without a listener some desktops end the application then.
  app.on('window-all-closed', () => {});
  await app.whenReady();

  const logs = app.getPath('logs');
  const hasPriorLaunch = detectPriorLaunch(logs);
  // Imported only when needed: few builds fetch plugins, and the module is slow to load.
  const fetching = arePluginsFetched(run) ? await import('./fetchedPlugins.ts') : undefined;
  if (!hasPriorLaunch) {
    await sequence.guard('rememberFirstStart', () => fetching?.rememberFirstStart(app.getPath('userData'), log));
  }
  log.initLogging({ directory: logs, version: app.getVersion() });
  await sequence.run(startSteps(sequence), composeApplication({ desktop, run, log, hasPriorLaunch, fetching }));
}

/** Holds the first quit back until everything has stopped, then repeats it. */
function quitInOrder(app: App, stop: () => Promise<void>): void {
  let shutdown: 'running' | 'done' | undefined;
  app.on('before-quit', (event) => {
    if (shutdown === 'done') return;
    event.preventDefault();
    if (shutdown) return;
    shutdown = 'running';
    void stop().then(() => {
      shutdown = 'done';
      app.quit();
    });
  });
}
