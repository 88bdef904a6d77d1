/*
 * Carries the pet's window along with the pointer and swings the body as it goes. A run asks for
 * the lift at once and swings from the first frame, but moves the window only after the lift has
 * been granted. Pointer moves and frames both pass through one follow step, which advances the
 * swing and then reports window position and angle.
 */
import type { ScreenPoint } from '../../../../../shared/petWindow.ts';
import { type CarriedWindow, carriedTo } from '../../gestures/carriedWindow.ts';
import { Lift } from '../lift.ts';
import type { HeldPointer, LongPressHost, LongPressMode, LongPressRun, LongPressStart } from '../longPressRun.ts';
import { initialTossSwing, stepTossSwing, type TossSwingState, tossSwingTuning } from './tossSwing.ts';

/** The pet and its window hang from the pointer. Main decides whether the pet was thrown, and moves the window then. */
export const tossMode: LongPressMode = {
  stage: 'native-window',
  outlastsBlur: true,
  start: (host, start) => new TossRun(host, start),
};

class TossRun implements LongPressRun {
  readonly #host: LongPressHost;
  readonly #lift: Lift;
  /**
   * Also remembers the last pointer, which frames, the lift's answer and the release all read.
   */
  #swing: TossSwingState;
  /** Undefined until main has answered. */
  #window?: CarriedWindow;

  constructor(host: LongPressHost, { turn, pointer }: LongPressStart) {
    this.#host = host;
    this.#swing = initialTossSwing(host.time.now(), pointer);
    this.#lift = new Lift(host.api, 'toss');
    turn.eachFrame(() => {
      this.#follow(this.#swing.pointer, false);
      return true;
    });
    turn.when(
      this.#lift.answer,
      ({ started, position }) => {
        // Pairs the window's position with the pointer as it is now, not as it was at the press,
        // since the hand may have moved while waiting.
        if (started) this.#window = { origin: position, from: this.#swing.pointer };
      },
      () => host.giveUp(),
    );
  }

  move({ point }: HeldPointer): void {
    this.#follow(point, true);
    if (this.#window) this.#host.noteMoved();
  }

  /** Frames keep the swing alive while the hand rests; only moves can throw. */
  #follow(pointer: ScreenPoint, tossEnergyEligible: boolean): void {
    // A swing step refuses time that does not increase. A move and a frame at the same 500 ms are
    // therefore taken as 500 and 500.01.
    const now = Math.max(this.#host.time.now(), this.#swing.elapsedMs + 0.01);
    this.#swing = stepTossSwing(this.#swing, now, pointer, tossSwingTuning.productMaximumBodyAngleDeg);
    const { bodyAngleDeg } = this.#swing;
    this.#host.showLiftAngle(bodyAngleDeg);
    // Until the lift is granted, only the angle is shown.
    if (!this.#window) return;
    const windowPosition = carriedTo(this.#window, pointer);
    if (!windowPosition) this.#host.giveUp();
    else this.#host.api.movePetTossLift({ windowPosition, pivot: pointer, bodyAngleDeg, tossEnergyEligible });
  }

  release(): void {
    // Taken now because the answer may come later, and the throw must use the values at release.
    const { pointer: pivot, bodyAngleDeg } = this.#swing;
    const reducedMotion = this.#host.prefersReducedMotion();
    this.#host.finish();
    // A quick release can come before the answer, so the throw waits for it. A lift that was not
    // started sends nothing, and a failure on the way cancels it.
    this.#lift.answer
      .then(({ started }) =>
        started ? this.#host.api.releasePetTossLift({ pivot, bodyAngleDeg, reducedMotion }) : undefined,
      )
      .catch(() => this.#lift.cancel());
  }

  cancel(): void {
    this.#host.finish();
    void this.#lift.cancel();
  }
}
