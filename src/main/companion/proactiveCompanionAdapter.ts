import type { ProactiveUiBusy } from '../../shared/proactive.ts';
import { asOne } from '../base/asOne.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { Port } from '../ports/table.ts';
import type { ProactiveCompanionBundle } from './proactiveBundle.ts';

type CompanionPort = Port<'proactiveCompanion'>;

/** What the pet says of its own accord, as a feature that can be switched off. */
export class ProactiveCompanionAdapter extends SwitchableFeature<
  CompanionPort & Pick<ProactiveCompanionBundle, 'shutdown'>
> {
  constructor(given: {
    /** `isHandBusy`: whether the user does something with the pet. */
    createBundle: (isHandBusy: () => boolean) => ProactiveCompanionBundle;
  }) {
    // The page says it once, and that may be before anything here runs.
    let uiBusy: Partial<ProactiveUiBusy> = {};
    const always: Pick<CompanionPort, 'setUiBusy'> = {
      setUiBusy(flags) {
        uiBusy = flags;
      },
    };
    super({
      always,
      start: () =>
        asOne(
          always,
          given.createBundle(() => Object.values(uiBusy).some(Boolean)),
        ),
      stop: (running) => running.shutdown(),
    });
  }
}
