import { type ComponentType, createElement } from 'react';
import type { LiftMode, LiftStartResult, PetStage, ScreenPoint } from '../../../../shared/petWindow.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import type { Turn } from '../gestures/turns.ts';
import { Lift } from './lift.ts';
import type {
  HeldPointer,
  LongPressHint,
  LongPressHost,
  LongPressMode,
  LongPressRun,
  LongPressStart,
} from './longPressRun.ts';
import type { Point } from './stage.ts';

/** One moment while the pet is held. */
export interface HeldMoment {
  atMs: number;
  stage: PetStage;
  /** In stage pixels. Undefined until the pointer has moved on the stage. */
  pointer?: Point;
  /** On the screen. */
  screenPointer: ScreenPoint;
  pressedAt: ScreenPoint;
  petCenter: ScreenPoint;
  reducedMotion: boolean;
}

export interface Playback<Visual> {
  durationMs: number;
  visualAt(elapsedMs: number): Visual;
}

export interface SceneProps<Visual> {
  characterId: CharacterId;
  visual: Visual;
  stage: PetStage | null;
  hintVisible: boolean;
  hintText: string;
}

/** What is different in each scene mode. `Held` is the state that it builds up while the pet is held. */
export interface SceneModeAnswers<Held, Visual extends { phase: string }> {
  /** How main lifts the window for the mode. Without it the scene plays in the pet's own small window. */
  lift?: LiftMode;
  outlastsBlur?: boolean;
  hint?: { text: LongPressHint; milliseconds: number };
  /** Called again when main has lent the stage, and when the pointer first moves on it. */
  begin(moment: HeldMoment): Held;
  move(held: Held, moment: HeldMoment): Held;
  holding(held: Held, reducedMotion: boolean): Visual;
  release(held: Held, reducedMotion: boolean): Playback<Visual>;
  Scene: ComponentType<SceneProps<Visual>>;
}

/** Makes a long-press mode whose pet is drawn by a scene component. */
export function sceneMode<Held, Visual extends { phase: string }>(
  answers: SceneModeAnswers<Held, Visual>,
): LongPressMode {
  return {
    stage: answers.lift ? 'fullscreen' : 'local',
    outlastsBlur: answers.outlastsBlur ?? false,
    start: (host, start) => new SceneRun(answers, host, start),
  };
}

const isSamePlace = (one: ScreenPoint, other: ScreenPoint | undefined) =>
  other !== undefined && Math.hypot(one.x - other.x, one.y - other.y) < 2;

class SceneRun<Held, Visual extends { phase: string }> implements LongPressRun {
  readonly #mode: SceneModeAnswers<Held, Visual>;
  readonly #host: LongPressHost;
  readonly #start: LongPressStart;
  readonly #lift?: Lift;
  #pointer: ScreenPoint;
  /** The stage that main has lent, and its corner on the screen. */
  #lent?: { stage: PetStage; corner: ScreenPoint };
  /** Whether the pointer has moved on the stage. */
  #isPointedAt = false;
  #held: Held;
  #hint: LongPressHint | null = null;

  constructor(mode: SceneModeAnswers<Held, Visual>, host: LongPressHost, start: LongPressStart) {
    this.#mode = mode;
    this.#host = host;
    this.#start = start;
    this.#pointer = start.pointer;
    this.#held = mode.begin(this.#moment());
    if (mode.hint && start.isFirstTime) this.#hint = mode.hint.text;
    this.#showHeld();
    if (!mode.lift) return;
    this.#lift = new Lift(host.api, mode.lift);
    start.turn.when(
      this.#lift.answer,
      (answer) => {
        if (!this.#enterStage(answer)) return;
        this.#showHeld();
        // The hint can be read only from now on.
        if (this.#hint) start.turn.after(mode.hint!.milliseconds, () => this.#hideHint());
      },
      () => host.giveUp(),
    );
  }

  move({ point, pageCorner }: HeldPointer): void {
    // Events from before the window covered the screen have coordinates of the old window.
    if (this.#lift && !isSamePlace(pageCorner, this.#lent?.corner)) return;
    this.#pointer = point;
    const continues = this.#isPointedAt || !this.#lift;
    this.#isPointedAt = true;
    const moment = this.#moment();
    this.#held = continues ? this.#mode.move(this.#held, moment) : this.#mode.begin(moment);
    this.#showHeld();
  }

  release(turn: Turn): void {
    this.#hint = null;
    if (this.#lift) this.#playOnStage(turn, this.#lift);
    else this.#play(turn);
  }

  #playOnStage(turn: Turn, lift: Lift): void {
    const giveUp = () => this.cancel(turn);
    turn.when(
      lift.answer,
      (answer) => {
        if (!this.#lent && !this.#enterStage(answer)) giveUp();
        else
          turn.when(
            this.#host.api.promotePetFullscreenStage(),
            (isPromoted) => (isPromoted ? this.#play(turn) : giveUp()),
            giveUp,
          );
      },
      giveUp,
    );
  }

  cancel(turn: Turn): void {
    const finish = () => this.#host.finish();
    if (this.#lift) turn.when(this.#lift.cancel(), finish, finish);
    else finish();
  }

  #enterStage({ started, stage, position: [x, y] }: LiftStartResult): boolean {
    if (!started || !stage) return false;
    this.#lent = { stage, corner: { x, y } };
    this.#held = this.#mode.begin(this.#moment());
    return true;
  }

  #play(turn: Turn): void {
    const { durationMs, visualAt } = this.#mode.release(this.#held, this.#host.prefersReducedMotion());
    const startedAt = this.#host.time.now();
    this.#show(visualAt(0));
    turn.eachFrame(() => {
      const elapsed = this.#host.time.now() - startedAt;
      const last = visualAt(Math.min(elapsed, durationMs));
      if (last.phase !== 'idle') this.#show(last);
      if (elapsed < durationMs) return true;
      this.cancel(turn);
      return false;
    });
  }

  #moment(): HeldMoment {
    const { x, y } = this.#pointer;
    const corner = this.#isPointedAt ? this.#lent?.corner : undefined;
    return {
      atMs: this.#host.time.now(),
      stage: this.#lent?.stage ?? this.#host.defaultPetStage(),
      ...(corner && { pointer: { x: x - corner.x, y: y - corner.y } }),
      screenPointer: this.#pointer,
      pressedAt: this.#start.pressedAt,
      petCenter: this.#start.petCenter,
      reducedMotion: this.#host.prefersReducedMotion(),
    };
  }

  #hideHint(): void {
    this.#hint = null;
    this.#showHeld();
  }

  #showHeld(): void {
    this.#show(this.#mode.holding(this.#held, this.#host.prefersReducedMotion()));
  }

  #show(visual: Visual): void {
    const { Scene } = this.#mode;
    const stage = this.#lent?.stage ?? null;
    const hint = this.#hint;
    this.#host.show({
      phase: visual.phase,
      isLocal: !this.#mode.lift,
      stage,
      hint,
      draw: (characterId, hintText) =>
        createElement(Scene, { characterId, visual, stage, hintVisible: hint !== null, hintText }),
    });
  }
}
