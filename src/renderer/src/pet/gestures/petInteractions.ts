import { clamp } from '../../../../shared/curves.ts';
import { Emitter, type Off } from '../../../../shared/emitter.ts';
import {
  defaultInteractionPackRegistry,
  type InteractionPackRegistry,
  type LongPressModeId,
} from '../../../../shared/interactionPacks.ts';
import { idleTossVisual, type ScreenPoint, type TossVisualState } from '../../../../shared/petWindow.ts';
import { LongPresses } from '../petLongPressModes/longPresses.ts';
import type { HeldPointer, LongPressHost, LongPressMode, ShownScene } from '../petLongPressModes/longPressRun.ts';
import {
  createShakeDetector,
  detectShake,
  type ShakeDetectorState,
  shakeThresholds,
  tossShakeThresholds,
} from '../petShakeDizzy/shakeDetector.ts';
import { ShakeReactions } from '../petShakeDizzy/shakeReactions.ts';
import { calmShake, type ShakeState } from '../petShakeDizzy/shakeState.ts';
import {
  applyLongPressTime,
  createPressState,
  type GestureEndReason,
  longPressDelayMs,
  type PressPhase,
  type PressState,
  pressOutcome,
  stepPress,
} from './press.ts';
import { isQuickRepress, isQuickTap, type QuickTap, quickRepressLongPressMs } from './quickTap.ts';
import { type Turn, Turns } from './turns.ts';
import { WindowDrag, type WindowDragApi } from './windowDrag.ts';

/** All that the page shows of the hand on the pet. */
export interface PetInteractionState {
  /** The pointer holds the pet. */
  dragging: boolean;
  /** This gesture has moved the window. */
  moved: boolean;
  gesturePhase: 'idle' | PressPhase;
  longPressMode: 'idle' | LongPressModeId;
  /** The drawing of a mode that is played in the page. */
  scene: ShownScene | null;
  liftAngleDeg: number;
  /** How the pet leans while its window is dragged, -1 to 1. */
  dragLean: number;
  tossVisual: TossVisualState;
  shake: ShakeState;
}

/** In the air, or in a game. */
export const isAtPlay = ({ scene, tossVisual }: Pick<PetInteractionState, 'scene' | 'tossVisual'>): boolean =>
  scene !== null || tossVisual.phase !== 'idle';

const letGo = { dragging: false, moved: false, gesturePhase: 'idle', dragLean: 0, liftAngleDeg: 0 } as const;

const restingState: PetInteractionState = {
  ...letGo,
  longPressMode: 'idle',
  scene: null,
  tossVisual: idleTossVisual,
  shake: calmShake,
};

const buttonMasks = { 0: 1, 1: 4 };
type HoldingButton = keyof typeof buttonMasks;

export interface PointerSample extends HeldPointer {
  pointerId: number;
}

/** Where the pointer was, and when. */
interface WayPoint {
  point: ScreenPoint;
  atMs: number;
}

interface Press {
  state: PressState;
  button: HoldingButton;
  petCenter: ScreenPoint;
  turn: Turn;
  waitForLift: Off;
  drag?: WindowDrag;
  shaking?: ShakeDetectorState;
}

export interface PetInteractionOptions {
  liftEnabled: boolean;
  shakeEnabled: boolean;
  interactionPacks: InteractionPackRegistry;
}

export interface PetSurroundings extends Pick<LongPressHost, 'time' | 'prefersReducedMotion' | 'defaultPetStage'> {
  api: LongPressHost['api'] & WindowDragApi;
  random(): number;
  modes: Readonly<Record<LongPressModeId, LongPressMode>>;
}

/** Turns what the pointer does to the pet into taps, drags, long presses and shakes, and ends each of them cleanly. */
export class PetInteractions {
  readonly #around: PetSurroundings;
  readonly #changes = new Emitter<{ change: [] }>();
  readonly #turns: Turns;
  readonly #longPresses: LongPresses;
  readonly #shakes: ShakeReactions;
  #state = restingState;
  #options: PetInteractionOptions = {
    liftEnabled: true,
    shakeEnabled: true,
    interactionPacks: defaultInteractionPackRegistry,
  };
  #press?: Press;
  #quickTap?: QuickTap;
  #last = { moved: false, lifted: false };

  constructor(around: PetSurroundings) {
    this.#around = around;
    this.#turns = new Turns(around.time);
    this.#shakes = new ShakeReactions(around.time, around.random, (shake) => this.#show({ shake }));
    this.#longPresses = new LongPresses({
      random: around.random,
      modes: around.modes,
      host: {
        ...around,
        show: (scene) => this.#show({ scene }),
        showLiftAngle: (liftAngleDeg) => this.#show({ liftAngleDeg }),
        noteMoved: () => this.#show({ moved: true }),
        giveUp: () => this.end('invalid'),
        finish: () => this.#rest(),
      },
    });
    this.#allowPacks();
  }

  get state(): PetInteractionState {
    return this.#state;
  }

  readonly onChange = (listener: () => void): Off => this.#changes.on('change', listener);

  /** Whether the gesture that ended last had moved the window. */
  didMove(): boolean {
    return this.#last.moved;
  }

  /** Whether it had lifted the pet. */
  didActivateLift(): boolean {
    return this.#last.lifted;
  }

  configure(options: PetInteractionOptions): void {
    const before = this.#options;
    this.#options = options;
    if (options.interactionPacks !== before.interactionPacks) this.#allowPacks();
    if (before.shakeEnabled && !options.shakeEnabled) {
      this.#shakes.stop();
      if (this.#press) this.#press.shaking = undefined;
    }
    if (before.liftEnabled && !options.liftEnabled) {
      this.#press?.waitForLift();
      if (this.#longPresses.isRunning) this.end('blur');
    }
  }

  /** True for a press that lifts the pet at once or soon. */
  press(button: number, { pointerId, point }: PointerSample, petCenter: ScreenPoint): boolean {
    const { liftEnabled, shakeEnabled } = this.#options;
    const now = this.#around.time.now();
    const tap = this.#quickTap;
    if (button !== 0 && !(button === 1 && liftEnabled)) {
      this.forgetTap();
      return false;
    }
    const isBusy = this.#longPresses.isRunning || this.#state.tossVisual.phase !== 'idle';
    if (isBusy || this.#state.shake.phase !== 'idle') return false;
    this.forgetTap();
    const isRepress = button === 0 && liftEnabled && tap !== undefined && isQuickRepress(tap, point, now);
    if (this.#press) this.end('pointer-cancel');
    const state = createPressState(pointerId, point, now);
    if (!state) return false;
    const turn = this.#turns.next();
    const delay = button === 1 ? 0 : isRepress ? quickRepressLongPressMs : longPressDelayMs;
    this.#press = {
      state,
      button,
      petCenter,
      turn,
      waitForLift: liftEnabled ? turn.after(delay, () => this.#lift()) : () => {},
      shaking: shakeEnabled ? createShakeDetector(point, now) : undefined,
    };
    this.#show({ ...letGo, dragging: true, gesturePhase: 'pressing' });
    return isRepress || button === 1;
  }

  /** `way` is all that the pointer has done since the last move. A busy page hears several moves as one. */
  move(sample: PointerSample, buttons: number, way: readonly WayPoint[] = []): void {
    const { pointerId, point } = sample;
    const press = this.#press;
    if (press?.state.pointerId !== pointerId) return;
    if (!(buttons & buttonMasks[press.button])) {
      if (this.#longPresses.stage !== 'fullscreen') this.end('pointer-up');
      return;
    }
    const now = this.#around.time.now();
    const steps = way.length ? way : [{ point, atMs: now }];
    if (steps.some((step) => this.#noticeShake(press, step))) return;
    const { liftEnabled } = this.#options;
    if (liftEnabled && applyLongPressTime(press.state, now).phase !== press.state.phase) this.#lift();
    const next = stepPress(press.state, point, now, liftEnabled);
    const before = press.state;
    press.state = next ?? before;
    if (!next) this.end('invalid');
    else if (next.phase === 'lifted') this.#longPresses.move(sample);
    else if (next.phase === 'normal-drag') this.#drag(press, before);
  }

  /** The last button is up, which may be another one than began: a page hears of no release before. */
  release(pointerId: number): void {
    const press = this.#press;
    if (press?.state.pointerId !== pointerId) return;
    const { phase, startedAtMs, latest } = press.state;
    const now = this.#around.time.now();
    const isTap =
      phase === 'pressing' && press.button === 0 && this.#options.liftEnabled && isQuickTap(startedAtMs, now);
    this.end('pointer-up');
    this.#quickTap = isTap ? { releasedAtMs: now, point: latest } : undefined;
  }

  /** The pointer itself is gone. */
  losePointer(pointerId: number, reason: 'pointer-cancel' | 'lost-capture'): void {
    if (this.#press?.state.pointerId === pointerId) this.end(reason);
  }

  forgetTap(): void {
    this.#quickTap = undefined;
  }

  end(reason: GestureEndReason): void {
    if (this.#press) this.#endGesture(this.#press, reason);
    else this.#stopPlaying(reason);
  }

  #endGesture(press: Press, reason: GestureEndReason): void {
    if (reason === 'lost-capture' && this.#longPresses.expectsLostCapture) return;
    if (reason !== 'pointer-up') this.forgetTap();
    this.#press = undefined;
    const turn = this.#turns.next();
    const outcome = pressOutcome(press.state, reason);
    this.#last = { moved: this.#state.moved, lifted: press.state.phase === 'lifted' };
    const { tossVisual, liftAngleDeg } = this.#state;
    // The pet keeps its angle until main draws what becomes of it.
    this.#show({
      ...letGo,
      ...(tossVisual.phase === 'lifted' && { tossVisual: { ...tossVisual, rotationDeg: liftAngleDeg } }),
    });
    press.drag?.end();
    if (outcome === 'lifted') this.#longPresses.release(turn);
    else this.#longPresses.cancel(turn);
  }

  /** Main says how the pet hangs or flies. Once it is home, whatever the page still plays is over. */
  showToss(tossVisual: TossVisualState): void {
    this.#show({ tossVisual });
    const { stage = 'local' } = this.#longPresses;
    if (tossVisual.phase !== 'idle' || stage === 'local') return;
    if (this.#press) this.end('blur');
    this.#turns.next();
    this.#rest();
  }

  /** The page goes away: the pet must not stay lifted. */
  dispose(): void {
    this.#press = undefined;
    this.#longPresses.cancel(this.#turns.next());
    this.#shakes.stop();
  }

  #show(changes: Partial<PetInteractionState>): void {
    const names = Object.keys(changes) as (keyof PetInteractionState)[];
    if (names.every((name) => changes[name] === this.#state[name])) return;
    this.#state = { ...this.#state, ...changes };
    this.#changes.emit('change');
  }

  #allowPacks(): void {
    const { longPressModes, shakeReactions } = this.#options.interactionPacks;
    this.#longPresses.allow(longPressModes);
    this.#shakes.allow(shakeReactions);
  }

  #lift(): void {
    const press = this.#press;
    if (press?.state.phase !== 'pressing') return;
    press.waitForLift();
    press.state = { ...press.state, phase: 'lifted' };
    const { start: pressedAt, latest: pointer } = press.state;
    const { turn, petCenter } = press;
    const { id, allowsShake } = this.#longPresses.start({ turn, pressedAt, pointer, petCenter });
    press.shaking = allowsShake && press.shaking ? createShakeDetector(pointer, this.#around.time.now()) : undefined;
    this.#show({ gesturePhase: 'lifted', longPressMode: id });
  }

  #drag(press: Press, before: PressState): void {
    const { start, latest } = press.state;
    if (!press.drag) {
      press.waitForLift();
      press.drag = new WindowDrag(this.#around.api, press.turn, start, () => this.end('invalid'));
    }
    press.drag.move(latest);
    const dragLean = clamp((latest.x - before.latest.x) / 9, -1, 1);
    this.#show({ gesturePhase: 'normal-drag', moved: true, dragLean });
  }

  #noticeShake(press: Press, { point, atMs }: WayPoint): boolean {
    if (!press.shaking) return false;
    const isLifted = press.state.phase === 'lifted';
    const noticed = detectShake(press.shaking, point, atMs, isLifted ? tossShakeThresholds : shakeThresholds);
    if (!noticed) return false;
    press.shaking = noticed.state;
    if (!noticed.impulse) return false;
    this.end('blur');
    this.#shakes.start(noticed.impulse, isLifted);
    return true;
  }

  #stopPlaying(reason: GestureEndReason): void {
    const goesOn = reason === 'pointer-up' || reason === 'lost-capture' || this.#longPresses.outlastsBlur;
    if (this.#longPresses.isRunning && !goesOn) this.#longPresses.cancel(this.#turns.next());
  }

  #rest(): void {
    this.#longPresses.clear();
    this.#show({ longPressMode: 'idle', scene: null, liftAngleDeg: 0 });
  }
}
