import type { PetWindowState } from '../../../shared/petWindow.ts';
import { useLive } from '../kit/live.ts';
import { MainValue } from '../kit/mainValue.ts';
import { petApi } from './petApi.ts';

/** The pet's window on the screen: its layout, and the edge that the pet sits at. Unknown until main has answered. */
export class PetPlace extends MainValue<PetWindowState> {
  constructor() {
    super({ ask: petApi.getPetWindowState, listen: petApi.onPetWindowStateChanged });
  }

  get layout() {
    return this.state?.layout ?? 'compact';
  }

  get edge() {
    return this.state?.edge ?? 'free';
  }

  /** False until the place is known, so that the pet keeps quiet. */
  get isFree(): boolean {
    return this.state?.edge === 'free';
  }

  get isDocked(): boolean {
    return this.edge !== 'free';
  }
}

export const usePetPlace = () => useLive(() => new PetPlace());
