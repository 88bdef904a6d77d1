import { join, resolve } from 'node:path';
import { isLocal } from '../../shared/safeAddresses.ts';
import type { Desktop } from '../../shell/desktop.ts';
import type { Environment } from '../base/userEnvironment.ts';

/** The settings of this run, from its environment. */
export interface Run {
  environment: Environment;
  /** A run from the sources, with a user-data folder of its own. */
  isTest: boolean;
  /** The environment again, empty unless this is a test run. */
  testSwitches: Environment;
  /** Address of the server that the pages come from during development. */
  developmentServer: string | undefined;
}

/** Reads the switches, and sets the user-data folder that they name. Has to come before the desktop is ready. */
export function prepareRun({ app }: Pick<Desktop, 'app'>, environment: Environment): Run {
  const { VANTREL_USER_DATA_DIR: userData, VANTREL_RENDERER_URL = '' } = environment;
  // Pages can call main, so only a server on this machine may provide them, and none for an installed application.
  const isServedHere = !app.isPackaged && URL.canParse(VANTREL_RENDERER_URL) && isLocal(new URL(VANTREL_RENDERER_URL));
  const developmentServer = isServedHere ? VANTREL_RENDERER_URL : undefined;
  if (userData) {
    // A relative path is one from where the pet was started. What it links into other programs needs the whole path.
    app.setPath('userData', resolve(userData));
    app.setPath('logs', resolve(userData, 'logs'));
  } else if (developmentServer) {
    app.setPath('userData', join(app.getPath('appData'), 'vantrel-pal-dev'));
  }
  const isTest = !app.isPackaged && Boolean(userData);
  return { environment, isTest, testSwitches: isTest ? environment : {}, developmentServer };
}

/** Tests set a shorter time for a lap around the screen. */
export function patrolDurationMs(environment: Environment): number | undefined {
  const wanted = Number(environment.VANTREL_E2E_PATROL_DURATION_MS);
  return environment.VANTREL_USER_DATA_DIR && wanted >= 1000 && wanted <= 30_000 ? Math.round(wanted) : undefined;
}
