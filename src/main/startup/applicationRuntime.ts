import { join } from 'node:path';
import { systemClock } from '../../shared/clock.ts';
import { applicationOutbox } from '../applicationRuntime/eventWriter.ts';
import { ApplicationRuntimeManager } from '../applicationRuntime/manager.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import type { Feature } from '../ports/handles.ts';
import type { Application } from './application.ts';
import { applicationAdapters } from './applicationAdapters.ts';
import { petIsDrawn } from './petIsDrawn.ts';

/** The user's applications, with an adapter for each. */
export function connectApplicationRuntime(application: Application): Feature<'applicationRuntime'> {
  const { desktop, run, log } = application;
  const { app } = desktop;

  const outboxDirectory = run.isTest
    ? join(app.getPath('userData'), 'application-runtime-outbox')
    : applicationOutbox(app.getPath('home'));
  const tools = new OutsideTools({
    environment: run.environment,
    switches: Object.keys(app.scriptModeEnvironment),
  });

  const adapters = applicationAdapters(application, { tools, outboxDirectory });
  const manager = new ApplicationRuntimeManager({
    ...application.platform.applications(adapters),
    outboxDirectory,
    additionalOutboxDirectories: [adapters.wps.eventOutboxDirectory],
    clock: systemClock,
    log,
    mayBegin: async () => {
      await petIsDrawn(application);
      await application.platform.complete();
      await application.platform.settleApplications();
    },
  });
  return {
    answers: manager,
    // Not awaited: the first look for installed applications can take long.
    setReady: () => void manager.initialize().catch((error) => log.logError('applicationRuntime.startFailed', error)),
    setActive(isActive) {
      if (isActive) return;
      tools.close();
      return manager.shutdown();
    },
  };
}
