import { systemClock } from '../../shared/clock.ts';
import { RestScreenAdapter } from '../restScreen/restScreenAdapter.ts';
import { RestScreenWindows } from '../windows/restScreenWindows.ts';
import { type Application, steadyClock } from './application.ts';

export function connectRestScreen({ desktop, windows, config, pet, log, getLanguage }: Application): RestScreenAdapter {
  return new RestScreenAdapter({
    ...{ desktop, pet, log, getLanguage },
    // The system's clock: the pages compare its time with their own.
    windows: new RestScreenWindows({ screen: desktop.screen, windows, clock: systemClock }),
    clock: steadyClock,
    getPreferences: () => config.getRestScreenPreferences(),
    storeRestScreenPreferences: (preferences) => config.storeRestScreenPreferences(preferences),
  });
}
