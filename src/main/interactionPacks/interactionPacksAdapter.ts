import { featureFailures } from '../../shared/i18n/failures.ts';
import { defaultInteractionPackRegistry } from '../../shared/interactionPacks.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { Port } from '../ports/table.ts';
import { parseInteractionPackRegistry } from './parseRegistry.ts';

export interface TossSwitch {
  isPetTossEnabled(): boolean;
  storePetTossEnabled(enabled: boolean): void;
  cancelPetLift(): void | Promise<void>;
  /** Tells the pet's page whether it may be lifted now. */
  publishTossEnabled(enabled: boolean): void;
}

/** The pet's games and shakes: there while the feature runs and the user has not switched them off. */
export class InteractionPacksAdapter extends SwitchableFeature<Port<'interactionPacks'>> {
  constructor({ toss, registry }: { toss: TossSwitch; registry?: unknown }) {
    const packs = parseInteractionPackRegistry(registry ?? defaultInteractionPackRegistry);
    const always = { registrySnapshot: () => packs };
    /** A pet in the air comes home before its page stops offering lifts. */
    const putDown = async () => {
      try {
        await toss.cancelPetLift();
      } finally {
        toss.publishTossEnabled(false);
      }
    };
    super({
      always,
      start: () => ({
        ...always,
        isEnabled: () => toss.isPetTossEnabled(),
        setEnabled: (enabled) =>
          this.inTurn(async () => {
            if (!this.isRunning) throw new Error(featureFailures.interactionPacks.said);
            toss.storePetTossEnabled(enabled);
            if (enabled) toss.publishTossEnabled(true);
            else await putDown();
          }),
      }),
      onStarted: () => toss.publishTossEnabled(toss.isPetTossEnabled()),
      stop: putDown,
    });
  }
}
