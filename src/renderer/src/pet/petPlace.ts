import type { PetWindowState } from '../../../shared/petWindow.ts';
import { useLive } from '../kit/live.ts';
import { MainValue } from '../kit/mainValue.ts';
import { petApi } from './petApi.ts';

/** Where the pet is on the screen; unknown until main has told. */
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

  /** Known to sit at no edge: it may speak and take part. */
  get isFree(): boolean {
    return this.state?.edge === 'free';
  }

  get isDocked(): boolean {
    return this.edge !== 'free';
  }
}

export const usePetPlace = () => useLive(() => new PetPlace());
