import type { RestScreenPreferences } from '../../shared/values.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { Port } from '../ports/table.ts';
import { RestScreen, type RestScreenGiven } from './restScreen.ts';

type Running = Port<'restScreen'> & { end(): Promise<void> };

/** The rest screen as a feature that can be switched off. Its preferences can be set at any time. */
export class RestScreenAdapter extends SwitchableFeature<Running> {
  constructor(given: RestScreenGiven & { storeRestScreenPreferences: (preferences: RestScreenPreferences) => void }) {
    const always = { setPreferences: given.storeRestScreenPreferences };
    super({
      always,
      start() {
        const restScreen = new RestScreen(given);
        return {
          ...always,
          isUp: () => restScreen.isUp(),
          shortcutWorks: () => restScreen.shortcutWorks,
          toggle: () => restScreen.requestRestScreenToggle(),
          exit: () => restScreen.requestRestScreenExit(),
          end: () => restScreen.disposeRestScreen(),
        };
      },
      stop: (running) => running.end(),
    });
  }
}
