/*
 * Keeps the current bubbles and one timer for the nearest deadline. Each request becomes an event,
 * stamped with the clock's time where the reducer needs it, and a changed state sets the timer
 * anew. When the timer fires, an unanswered question is folded and other bubbles are dismissed as
 * expired. Dismissal callbacks are called here, so the reducer itself has no side effects.
 */
import { type Clock, systemClock } from '../../../../shared/clock.ts';
import type { Off } from '../../../../shared/emitter.ts';
import { frameMs, Live, useLive } from '../../kit/live.ts';
import type { BubblePresentation, DismissReason } from './bubbleKinds.tsx';
import {
  type BubbleEvent,
  type BubbleLifecycleState,
  bubbleLifecycleReducer,
  silence,
} from './bubbleLifecycleState.ts';

/** The bubble that is shown and those that wait behind it, with the timer that ends them. */
export class BubbleLifecycle extends Live<BubbleLifecycleState> {
  readonly #clock: Clock;
  /**
   * Starts as a function that does nothing, so `#arm` can call it without a check.
   */
  #disarm: Off = () => {};

  constructor(clock: Clock) {
    super(silence);
    this.#clock = clock;
  }

  start(): Off {
    this.#arm();
    // Looks up `#disarm` when it is called, so it stops the latest timer and not the one that was
    // set at the start.
    return () => this.#disarm();
  }

  get active() {
    return this.state.active;
  }

  get compactProactive() {
    return this.state.compactProactive;
  }

  /** Whether this bubble is the one that is shown. */
  shows(sourceKey: string): boolean {
    return this.active?.descriptor.sourceKey === sourceKey;
  }

  readonly show = (presentation: BubblePresentation): void =>
    this.#apply({ type: 'show', presentation, now: this.#clock.now() });

  readonly pause = (): void => this.#apply({ type: 'pause', now: this.#clock.now() });
  readonly resume = (): void => this.#apply({ type: 'resume', now: this.#clock.now() });
  readonly expandCompact = (): void => this.#apply({ type: 'expand-compact', now: this.#clock.now() });

  readonly dismissActive = (reason: DismissReason = 'manual'): void => {
    // The callback runs before the state changes, so it still finds this bubble in front. With
    // nothing in front, both steps do nothing.
    this.active?.descriptor.onDismiss?.(reason);
    this.#apply({ type: 'dismiss-active' });
  };

  /** Closes it without an answer, so that it may come back. */
  readonly withdrawActive = (): void => this.#apply({ type: 'withdraw-active' });

  readonly dismissActiveIfSource = (sourceKey: string, reason: DismissReason = 'manual'): void => {
    if (this.shows(sourceKey)) this.dismissActive(reason);
  };

  readonly dismissCompact = (reason: DismissReason = 'manual'): void => {
    this.compactProactive?.descriptor.onDismiss?.(reason);
    this.#apply({ type: 'dismiss-compact' });
  };

  #apply(event: BubbleEvent): void {
    const before = this.state;
    const next = bubbleLifecycleReducer(before, event);
    // The reducer returns the same object when an event has no effect. The running timer then
    // stays as it is.
    if (next === before) return;
    this.become(next);
    this.#arm();
  }

  #arm(): void {
    this.#disarm();
    const next = Math.min(...this.#deadlines());
    if (next === Number.POSITIVE_INFINITY) return;
    // A deadline that has already passed gives a delay of zero instead of a negative one.
    this.#disarm = this.#clock.after(Math.max(0, next - this.#clock.now()), () => this.#expire(next));
  }

  #deadlines(): [active: number, compact: number] {
    const never = Number.POSITIVE_INFINITY;
    // A paused bubble has no soft deadline, so its hard one counts alone. A folded question has
    // neither and ends by its expiry, if it has one.
    const { softDeadline, hardDeadline } = this.active ?? {};
    return [
      Math.min(softDeadline ?? never, hardDeadline ?? never),
      this.compactProactive?.descriptor.businessExpiresAt ?? never,
    ];
  }

  /** `now` is the deadline itself, since the system's clock may have been changed. */
  #expire(now: number): void {
    // Both deadlines are read before anything changes. A question that is folded below is
    // therefore not also dismissed in this pass; if its expiry has passed too, the timer set next
    // ends it at once.
    const [active, compact] = this.#deadlines();
    if (compact <= now) this.dismissCompact('expired');
    if (active <= now) {
      if (this.active?.descriptor.kind === 'proactiveSeed') this.#apply({ type: 'fold-active' });
      else this.dismissActive('expired');
    }
    this.#arm();
  }
}

export const useBubbleLifecycle = () => useLive(() => new BubbleLifecycle(systemClock), frameMs);
