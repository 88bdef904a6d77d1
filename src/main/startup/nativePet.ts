import { join } from 'node:path';
import { systemClock } from '../../shared/clock.ts';
import { NativePetManager } from '../nativePet/manager.ts';
import type { Feature } from '../ports/handles.ts';
import type { Application } from './application.ts';

/** The characters as pets of other programs. A test run leaves those of the user alone. */
export function connectNativePet({ desktop: { app }, run, log, resources }: Application): Feature<'nativePet'> {
  const userDataDirectory = app.getPath('userData');
  const answers = new NativePetManager({
    userDataDirectory,
    homeDirectory: run.isTest ? join(userDataDirectory, 'native-pet-home') : app.getPath('home'),
    resourceRootDirectory: resources.nativePetRoot,
    clock: systemClock,
    log,
  });
  resources.onNativePetsMoved((root) => answers.setResourceRootDirectory(root));
  return { answers, setActive() {} };
}
