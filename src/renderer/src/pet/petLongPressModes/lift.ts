import type { LiftMode, LiftStartResult } from '../../../../shared/petWindow.ts';
import type { LongPressHost } from './longPressRun.ts';

/** The pet's window in the hands of a mode. Whatever becomes of the gesture, a lift that began is ended. */
export class Lift {
  readonly answer: Promise<LiftStartResult>;
  readonly #api: LongPressHost['api'];

  constructor(api: LongPressHost['api'], mode: LiftMode) {
    this.#api = api;
    this.answer = api.beginPetTossLift({ mode });
  }

  /** Done when the pet is home. */
  async cancel(): Promise<void> {
    const began = await this.answer.then(
      ({ started }) => started,
      () => true,
    );
    if (began) await this.#api.cancelPetTossLift().catch(() => {});
  }
}
