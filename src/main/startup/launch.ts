import { systemClock } from '../../shared/clock.ts';
import type { Desktop } from '../../shell/desktop.ts';
import { pluginAssetScheme } from '../characterImages/pluginAssetProtocolHandler.ts';
import { DiagnosticLog, detectPriorLaunch } from '../diagnosticLog/diagnosticLog.ts';
import { composeApplication } from './application.ts';
import { type Environment, prepareRun } from './run.ts';
import { StartSequence } from './startSequence.ts';
import { startSteps } from './steps.ts';

/** What a program can do about its own failures. */
export interface ProcessEvents {
  on(event: 'uncaughtException' | 'unhandledRejection', listener: (error: unknown) => void): unknown;
}

/** From the first line of the program to the last: one instance, one start, one end. */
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
  const sequence = new StartSequence({ log });
  quitInOrder(desktop, () => sequence.stop());
  await app.whenReady();

  const logs = app.getPath('logs');
  const hasPriorLaunch = detectPriorLaunch(logs);
  log.initLogging({ directory: logs, version: app.getVersion() });
  await sequence.run(startSteps, composeApplication({ desktop, run, log, hasPriorLaunch }));
}

/** Holds the first quit back until everything has stopped, then lets it through. */
function quitInOrder({ app }: Pick<Desktop, 'app'>, stop: () => Promise<void>): void {
  let stopped = false;
  app.on('before-quit', (event) => {
    if (stopped) return;
    event.preventDefault();
    void stop().then(() => {
      stopped = true;
      app.quit();
    });
  });
}
