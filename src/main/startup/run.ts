import { join } from 'node:path';
import { isLocal } from '../../shared/safeAddresses.ts';
import type { Desktop } from '../../shell/desktop.ts';
import type { Environment } from '../base/userEnvironment.ts';

/** How this run differs from that of an ordinary user. */
export interface Run {
  environment: Environment;
  /** From the sources, with a user-data folder of its own. */
  isTest: boolean;
  /** The environment again, empty unless this is a test run. */
  testSwitches: Environment;
  /** Where the pages come from while they are being worked on. */
  developmentServer: string | undefined;
}

/** Reads the switches, and moves the user's data where they say. Before the desktop is ready. */
export function prepareRun({ app }: Pick<Desktop, 'app'>, environment: Environment): Run {
  const { VANTREL_USER_DATA_DIR: userData, VANTREL_RENDERER_URL = '' } = environment;
  // Its pages get our bridges: nobody else may serve them, and nobody at all those of an installed application.
  const isServedHere = !app.isPackaged && URL.canParse(VANTREL_RENDERER_URL) && isLocal(new URL(VANTREL_RENDERER_URL));
  const developmentServer = isServedHere ? VANTREL_RENDERER_URL : undefined;
  if (userData) {
    app.setPath('userData', userData);
    app.setPath('logs', join(userData, 'logs'));
  } else if (developmentServer) {
    app.setPath('userData', join(app.getPath('appData'), 'vantrel-pal-dev'));
  }
  const isTest = !app.isPackaged && Boolean(userData);
  return { environment, isTest, testSwitches: isTest ? environment : {}, developmentServer };
}

/** Tests do not wait for a whole lap around the screen. */
export function patrolDurationMs(environment: Environment): number | undefined {
  const wanted = Number(environment.VANTREL_E2E_PATROL_DURATION_MS);
  return environment.VANTREL_USER_DATA_DIR && wanted >= 1000 && wanted <= 30_000 ? Math.round(wanted) : undefined;
}
