import { join } from 'node:path';
import { systemClock } from '../../shared/clock.ts';
import { NativePetManager } from '../nativePet/manager.ts';
import { resolveNativePetResourceRoot } from '../nativePet/resourceRoot.ts';
import type { Application } from './application.ts';
import type { Feature } from './platform.ts';

/** The characters as pets of other programs. A test run leaves those of the user alone. */
export function connectNativePet({ desktop: { app }, run, log }: Application): Feature<'nativePet'> {
  const userDataDirectory = app.getPath('userData');
  const isTestRun = run.testSwitches === run.environment;
  const bundledRootDirectory =
    run.testSwitches.VANTREL_E2E_NATIVE_PET_RESOURCE_ROOT || join(app.getAppPath(), 'resources/native-pets');
  const answers = new NativePetManager({
    userDataDirectory,
    homeDirectory: isTestRun ? join(userDataDirectory, 'native-pet-home') : app.getPath('home'),
    resourceRootDirectory: bundledRootDirectory,
    clock: systemClock,
    log,
  });
  return {
    answers,
    async setActive(isActive) {
      if (!isActive) return;
      const { rootDirectory } = await resolveNativePetResourceRoot({
        bundledRootDirectory,
        allowBundledFallback: true,
      });
      const nowhere = join(userDataDirectory, 'plugin-distribution/native-pets-unavailable');
      answers.setResourceRootDirectory(rootDirectory ?? nowhere);
    },
  };
}
