import type { LongPressModeId, LongPressModeSpec } from '../../../../shared/interactionPacks.ts';
import type { Turn } from '../gestures/turns.ts';
import { drawLongPressMode, emptyLongPressBag, type LongPressBag } from './longPressBag.ts';
import type { HeldPointer, LongPressHost, LongPressMode, LongPressRun, LongPressStart } from './longPressRun.ts';

/** The window's change to the whole screen costs the page its pointer capture. Within this time that ends nothing. */
const fullscreenCaptureGraceMs = 800;

export interface LongPressesGiven {
  host: LongPressHost;
  random(): number;
  modes: Readonly<Record<LongPressModeId, LongPressMode>>;
}

interface Running {
  run: LongPressRun;
  mode: LongPressMode;
  startedAtMs: number;
}

/** Draws a mode when the pet is lifted, and passes the gesture on to the one that runs. */
export class LongPresses {
  readonly #given: LongPressesGiven;
  readonly #known = new Set<LongPressModeId>();
  #specs: readonly LongPressModeSpec[] = [];
  #bag: LongPressBag = emptyLongPressBag;
  #running?: Running;

  constructor(given: LongPressesGiven) {
    this.#given = given;
  }

  allow(specs: readonly LongPressModeSpec[]): void {
    this.#specs = specs;
    this.#bag = emptyLongPressBag;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  start(start: Omit<LongPressStart, 'isFirstTime'>): LongPressModeSpec {
    const { host, random, modes } = this.#given;
    const drawn = drawLongPressMode(
      this.#bag,
      this.#specs.map(({ id }) => id),
      random,
    );
    this.#bag = drawn.bag;
    const spec = this.#specs.find(({ id }) => id === drawn.mode)!;
    const mode = modes[drawn.mode];
    const run = mode.start(host, { ...start, isFirstTime: !this.#known.has(drawn.mode) });
    this.#known.add(drawn.mode);
    this.#running = { run, mode, startedAtMs: host.time.now() };
    return spec;
  }

  move(pointer: HeldPointer): void {
    this.#running?.run.move(pointer);
  }

  release(turn: Turn): void {
    this.#running?.run.release(turn);
  }

  cancel(turn: Turn): void {
    this.#running?.run.cancel(turn);
  }

  /** The run is over. */
  clear(): void {
    this.#running = undefined;
  }

  /** What the running mode does with the pet's window. */
  get stage(): LongPressMode['stage'] | undefined {
    return this.#running?.mode.stage;
  }

  get outlastsBlur(): boolean {
    return this.#running?.mode.outlastsBlur ?? false;
  }

  /** Whether a lost pointer capture is only due to the start of the mode. */
  get expectsLostCapture(): boolean {
    const sinceStart = this.#given.host.time.now() - (this.#running?.startedAtMs ?? 0);
    return this.stage === 'fullscreen' && sinceStart <= fullscreenCaptureGraceMs;
  }
}
