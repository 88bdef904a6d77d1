import type { Off } from '../../../shared/emitter.ts';
import type { PetWindowState } from '../../../shared/petWindow.ts';
import { Live, useLive } from '../kit/live.ts';
import { petApi } from './petApi.ts';

/** Where the pet is on the screen; unknown until main has told. */
export class PetPlace extends Live<PetWindowState | null> {
  constructor() {
    super(null);
  }

  start(): Off {
    const end = petApi.onPetWindowStateChanged((state) => this.become(state));
    petApi.getPetWindowState().then(
      (state) => this.state ?? this.become(state),
      () => {},
    );
    return end;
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
