import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import type { RestScreenPreferences } from '../../../shared/values.ts';
import { Live } from '../kit/live.ts';
import { resolveRestScene, type ScenePosition } from './scenes.ts';

const tickMs = 250;
/** Duration of the fade in rest.css. */
const changeMs = 1800;
const minuteMs = 60_000;

interface RestScreenProgrammeGiven {
  clock: Clock;
  startedAt: number;
  preferences: RestScreenPreferences;
}

export interface ProgrammeState {
  scene: ScenePosition;
  /** The previous scene, while it fades out. */
  leaving: ScenePosition | null;
  /** The current time in whole minutes, for the clock on the screen. */
  minute: number;
}

/** Chooses the scene by the time since the start, so that all displays show the same one. */
export class RestScreenProgramme extends Live<ProgrammeState> {
  readonly #given: RestScreenProgrammeGiven;
  #left: Off = () => {};

  constructor(given: RestScreenProgrammeGiven) {
    const now = given.clock.now();
    super({
      scene: resolveRestScene(now - given.startedAt, given.preferences),
      leaving: null,
      minute: Math.floor(now / minuteMs),
    });
    this.#given = given;
  }

  start(): Off {
    this.#tick();
    const off = this.#given.clock.every(tickMs, () => this.#tick());
    return () => {
      off();
      this.#left();
    };
  }

  #tick(): void {
    const { clock, startedAt, preferences } = this.#given;
    const now = clock.now();
    const minute = Math.floor(now / minuteMs);
    if (minute !== this.state.minute) this.patch({ minute });
    const { scene: before } = this.state;
    const scene = resolveRestScene(now - startedAt, preferences);
    if (scene.sceneId === before.sceneId && scene.cycleIndex === before.cycleIndex) return;
    this.#left();
    this.patch({ scene, leaving: before });
    this.#left = clock.after(changeMs, () => this.patch({ leaving: null }));
  }
}
