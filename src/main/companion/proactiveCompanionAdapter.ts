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
    /** `isHandBusy`: whether the user is doing something with the pet. */
    createBundle: (isHandBusy: () => boolean) => ProactiveCompanionBundle;
  }) {
    // Kept while the feature is off: the page reports it once, perhaps before the first start.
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
