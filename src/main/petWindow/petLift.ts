import type { Push } from '../../shared/channels/calls.ts';
import { petWindowSizes } from '../../shared/characterPlace.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import {
  idleTossVisual,
  type LiftMode,
  type LiftMoveRequest,
  type LiftReleaseRequest,
  type LiftReleaseResult,
  type LiftStartRequest,
  type LiftStartResult,
} from '../../shared/petWindow.ts';
import { frameMs } from './dockPatrol.ts';
import { createGameStage } from './gameStage.ts';
import { describePlace, isReachable, type RememberedPlace } from './remembering.ts';
import { type PetTossPlan, planPetToss, tossFrame } from './toss/plan.ts';
import type { LiftSample } from './toss/release.ts';
import type { PetWhereabouts } from './whereabouts.ts';
import { clampInto, nearestWorkArea } from './workAreas.ts';

/** Older samples do not count for a throw. */
const sampleAgeMs = 500;

interface Lift {
  mode: LiftMode;
  startedAt: number;
  home: RememberedPlace;
  samples: LiftSample[];
  /** Set while the pet flies. Stops the flight. */
  stopFlying?: Off;
}

/** The pet while it is lifted, on the stage of a game, or flying, until it is home again. */
export class PetLift {
  readonly #pet: PetWhereabouts;
  readonly #clock: Clock;
  readonly #push: Push;
  #lift: Lift | null = null;
  #flights = 0;

  constructor(given: { pet: PetWhereabouts; clock: Clock; push: Push }) {
    this.#pet = given.pet;
    this.#clock = given.clock;
    this.#push = given.push;
  }

  begin({ mode }: LiftStartRequest): LiftStartResult {
    const pet = this.#pet;
    if (!pet.window || this.#lift) return { started: false, position: pet.position, stage: null };
    pet.reshape(false);
    const home = describePlace(pet.window.getBounds(), pet.edge, pet.workAreas());
    const homeBounds = { x: home.x, y: home.y, ...petWindowSizes.compact };
    const area = pet.workAreaMatching(homeBounds);
    const stage = mode === 'toss' ? null : createGameStage(area, home, home.edge);

    this.#lift = { mode, startedAt: this.#clock.now(), home, samples: [] };
    pet.activity = 'lifted';
    pet.edge = 'free';
    pet.setBounds(stage?.stageBounds ?? clampInto(homeBounds, area));
    pet.publishPetWindowState();
    this.#push('pet:tossStateChanged', { ...idleTossVisual, phase: 'lifted' });
    return { started: true, position: pet.position, stage: stage?.presentation ?? null };
  }

  /** Lets clicks through the stage while the game plays its end. */
  enterStage(): boolean {
    const lift = this.#lift;
    const { window } = this.#pet;
    if (!window || !lift || lift.mode === 'toss') return false;
    this.#pet.setBounds(this.#pet.workAreaMatching({ x: lift.home.x, y: lift.home.y, ...petWindowSizes.compact }));
    window.setIgnoreMouseEvents(true, { forward: true });
    return true;
  }

  move({ windowPosition, pivot, bodyAngleDeg, tossEnergyEligible }: LiftMoveRequest): boolean {
    const lift = this.#lift;
    if (lift?.mode !== 'toss' || lift.stopFlying || !this.#pet.move(...windowPosition)) return false;
    const elapsedMs = Math.max(0, this.#clock.now() - lift.startedAt);
    lift.samples.push({ elapsedMs, pivot, bodyAngleDeg, tossEnergyEligible });
    lift.samples = lift.samples.filter((sample) => sample.elapsedMs >= elapsedMs - sampleAgeMs);
    return true;
  }

  release({ pivot, bodyAngleDeg, reducedMotion }: LiftReleaseRequest): LiftReleaseResult {
    const lift = this.#lift;
    const { window } = this.#pet;
    if (!window || !lift || lift.stopFlying) return { kind: 'gentle-drop', reason: 'unavailable' };
    if (lift.mode !== 'toss') {
      this.cancel();
      return { kind: 'gentle-drop', reason: 'unavailable' };
    }

    const elapsedMs = Math.max(0, this.#clock.now() - lift.startedAt);
    const releaseBounds = window.getBounds();
    const workAreas = this.#pet.workAreas();
    const outcome = planPetToss({
      id: `pet-toss-${this.#flights + 1}`,
      homeBounds: { x: lift.home.x, y: lift.home.y, ...petWindowSizes.compact },
      releaseBounds,
      samples: [...lift.samples, { elapsedMs, pivot, bodyAngleDeg, tossEnergyEligible: false }],
      workAreas: workAreas.map((area) => ({ ...area, id: String(area.id) })),
      reducedMotion,
    });
    if (outcome.kind === 'toss') return this.#fly(lift, outcome.plan);
    this.#lift = null;
    // The pet may have been dropped so far off the screen that nobody could reach it there.
    const isThere = isReachable(releaseBounds, workAreas);
    const bounds = isThere ? releaseBounds : clampInto(releaseBounds, nearestWorkArea(releaseBounds, workAreas));
    this.#pet.settle(describePlace(bounds, 'free', workAreas));
    return { kind: 'gentle-drop', reason: outcome.decision.reason };
  }

  /** Brings the pet home from wherever it is. */
  cancel(): void {
    const lift = this.#lift;
    if (!lift) return;
    this.forget();
    this.#pet.settle(lift.home);
  }

  /** Ends the lift without moving the pet. */
  forget(): void {
    this.#lift?.stopFlying?.();
    this.#lift = null;
  }

  #fly(lift: Lift, plan: PetTossPlan): LiftReleaseResult {
    const { durationMs } = plan.motion;
    const startedAt = this.#clock.now();
    this.#flights += 1;
    this.#pet.activity = 'tossed';
    this.#pet.window?.setIgnoreMouseEvents(true, { forward: true });
    this.#push('pet:tossStateChanged', tossFrame(plan, 0).visual);
    lift.stopFlying = this.#clock.every(frameMs, () => {
      const flownMs = this.#clock.now() - startedAt;
      if (flownMs >= durationMs) return this.cancel();
      const { windowPosition, visual } = tossFrame(plan, flownMs);
      this.#pet.move(...windowPosition);
      this.#push('pet:tossStateChanged', visual);
    });
    return { kind: 'toss', durationMs };
  }
}
