import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import type { DockPatrolResult } from '../../shared/petWindow.ts';
import type { Display } from '../../shell/desktop.ts';
import { createPatrolPlan, type PatrolPlan, type PatrolSample, patrolStopBounds, samplePatrol } from './patrolPlan.ts';
import { describePlace } from './remembering.ts';
import type { PetWhereabouts } from './whereabouts.ts';
import { nearestWorkArea, type WorkArea, workAreaOf } from './workAreas.ts';

export const frameMs = 16;

interface Lap {
  plan: PatrolPlan;
  displayId: number;
  latest: PatrolSample;
  stopTicking: Off;
  answer: (result: DockPatrolResult) => void;
}

/** A docked pet's walk around its screen. */
export class DockPatrol {
  readonly #pet: PetWhereabouts;
  readonly #clock: Clock;
  readonly #random: () => number;
  readonly #durationMs: number | undefined;
  #lap: Lap | null = null;

  constructor(given: {
    pet: PetWhereabouts;
    clock: Clock;
    random: () => number;
    /** Overrides the duration that follows from the distance. */
    durationMs?: number | undefined;
  }) {
    this.#pet = given.pet;
    this.#clock = given.clock;
    this.#random = given.random;
    this.#durationMs = given.durationMs;
  }

  run(): Promise<DockPatrolResult> {
    const pet = this.#pet;
    const refusal = Promise.resolve({ started: false, completed: false });
    if (!pet.window?.isVisible() || pet.activity || pet.layout !== 'compact') return refusal;
    const bounds = pet.window.getBounds();
    const area = pet.workAreaMatching(bounds);
    const plan = createPatrolPlan(pet.edge, bounds, area, this.#random, this.#durationMs);
    if (!plan) return refusal;

    return new Promise((answer) => {
      const startedAt = this.#clock.now();
      const latest = samplePatrol(plan, 0);
      const stopTicking = this.#clock.every(frameMs, () => this.#tick(lap, this.#clock.now() - startedAt));
      const lap: Lap = { plan, displayId: area.id, latest, stopTicking, answer };
      this.#lap = lap;
      pet.activity = 'patrolling';
      pet.edge = latest.edge;
      pet.setBounds(latest.bounds);
      pet.publishPetWindowState();
    });
  }

  /** Ends the lap. The pet stays where it is, or takes the same place of another work area. */
  stop(workArea?: WorkArea): void {
    if (!this.#lap) return;
    const { plan, latest } = this.#lap;
    this.#end(this.#lap, patrolStopBounds(plan, latest, workArea), false);
  }

  onDisplayChanged(display: Display): void {
    if (this.#lap?.displayId === display.id) this.stop(workAreaOf(display));
  }

  onDisplayRemoved(): void {
    if (!this.#lap) return;
    const { displayId, latest } = this.#lap;
    const areas = this.#pet.workAreas();
    this.stop(areas.find(({ id }) => id === displayId) ?? nearestWorkArea(latest.bounds, areas));
  }

  #tick(lap: Lap, elapsedMs: number): void {
    const sample = samplePatrol(lap.plan, elapsedMs);
    if (elapsedMs >= lap.plan.durationMs) {
      this.#end(lap, sample, true);
      return;
    }
    lap.latest = sample;
    if (!this.#pet.move(sample.bounds.x, sample.bounds.y)) {
      this.stop();
    } else if (sample.edge !== this.#pet.edge) {
      this.#pet.edge = sample.edge;
      this.#pet.publishPetWindowState();
    }
  }

  #end(lap: Lap, { bounds, edge }: PatrolSample, completed: boolean): void {
    lap.stopTicking();
    this.#lap = null;
    this.#pet.settle(describePlace(bounds, edge, this.#pet.workAreas()));
    lap.answer({ started: true, completed });
  }
}
