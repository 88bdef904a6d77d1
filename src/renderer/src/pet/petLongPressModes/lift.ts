import type { LiftMode, LiftStartResult } from '../../../../shared/petWindow.ts';
import type { LongPressHost } from './longPressRun.ts';

/** Lends the pet's window to a long-press mode. `cancel` also ends a lift that main has not confirmed yet. */
export class Lift {
  readonly answer: Promise<LiftStartResult>;
  readonly #api: LongPressHost['api'];

  constructor(api: LongPressHost['api'], mode: LiftMode) {
    this.#api = api;
    this.answer = api.beginPetTossLift({ mode });
  }

  /** Resolves when the pet is home. */
  async cancel(): Promise<void> {
    const began = await this.answer.then(
      ({ started }) => started,
      () => true,
    );
    if (began) await this.#api.cancelPetTossLift().catch(() => {});
  }
}
