import type { LongPressModeId, LongPressModeSpec } from '../../../../shared/interactionPacks.ts';
import type { Turn } from '../gestures/turns.ts';
import { drawLongPressMode, emptyLongPressBag, type LongPressBag } from './longPressBag.ts';
import type { HeldPointer, LongPressHost, LongPressMode, LongPressRun, LongPressStart } from './longPressRun.ts';

/** A mode's start makes the page lose the pointer's capture. For this long that is no reason to end it. */
const fullscreenCaptureGraceMs = 800;

export interface LongPressSurroundings {
  host: LongPressHost;
  random(): number;
  modes: Readonly<Record<LongPressModeId, LongPressMode>>;
}

interface Running {
  run: LongPressRun;
  mode: LongPressMode;
  startedAtMs: number;
}

/** Which mode comes when the pet is lifted, and the one that is held or played now. */
export class LongPresses {
  readonly #around: LongPressSurroundings;
  readonly #known = new Set<LongPressModeId>();
  #specs: readonly LongPressModeSpec[] = [];
  #bag: LongPressBag = emptyLongPressBag;
  #running?: Running;

  constructor(around: LongPressSurroundings) {
    this.#around = around;
  }

  allow(specs: readonly LongPressModeSpec[]): void {
    this.#specs = specs;
    this.#bag = emptyLongPressBag;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  start(start: Omit<LongPressStart, 'isFirstTime'>): LongPressModeSpec {
    const { host, random, modes } = this.#around;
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

  /** Nothing runs any more. */
  clear(): void {
    this.#running = undefined;
  }

  /** What becomes of the pet's window in the mode that runs. */
  get stage(): LongPressMode['stage'] | undefined {
    return this.#running?.mode.stage;
  }

  get outlastsBlur(): boolean {
    return this.#running?.mode.outlastsBlur ?? false;
  }

  /** Whether a lost capture is only what the start of the mode brought about. */
  get expectsLostCapture(): boolean {
    const sinceStart = this.#around.host.time.now() - (this.#running?.startedAtMs ?? 0);
    return this.stage === 'fullscreen' && sinceStart <= fullscreenCaptureGraceMs;
  }
}
