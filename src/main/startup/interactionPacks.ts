import { InteractionPacksAdapter } from '../interactionPacks/interactionPacksAdapter.ts';
import type { Application } from './application.ts';

export function connectInteractionPacks({ config, pet, push }: Application): InteractionPacksAdapter {
  const packs = new InteractionPacksAdapter({
    toss: {
      isPetTossEnabled: () => config.isPetTossEnabled(),
      storePetTossEnabled: (enabled) => config.storePetTossEnabled(enabled),
      cancelPetLift: () => pet.cancelPetLift(),
      publishTossEnabled: (enabled) => push('pet:tossEnabledChanged', enabled),
    },
  });
  // Ready at once: nothing here is slow, and the pet's page asks for the games as soon as it has loaded.
  void packs.setReady();
  return packs;
}
