import { clamp } from '../../../../shared/curves.ts';
import type { Off } from '../../../../shared/emitter.ts';
import {
  defaultInteractionPackRegistry,
  type InteractionPackRegistry,
  type LongPressModeId,
} from '../../../../shared/interactionPacks.ts';
import { idleTossVisual, type ScreenPoint, type TossVisualState } from '../../../../shared/petWindow.ts';
import { Live } from '../../kit/live.ts';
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

/** What the page shows of gestures on the pet. */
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

/** The pet is tossed or in a long-press mode. */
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

export interface PetInteractionSettings {
  liftEnabled: boolean;
  shakeEnabled: boolean;
  interactionPacks: InteractionPackRegistry;
}

export interface PetInteractionsGiven extends Pick<LongPressHost, 'time' | 'prefersReducedMotion' | 'defaultPetStage'> {
  api: LongPressHost['api'] & WindowDragApi;
  random(): number;
  modes: Readonly<Record<LongPressModeId, LongPressMode>>;
}

/** Turns the pointer's events into taps, drags, long presses and shakes, and ends each of them cleanly. */
export class PetInteractions extends Live<PetInteractionState> {
  readonly #given: PetInteractionsGiven;
  readonly #turns: Turns;
  readonly #longPresses: LongPresses;
  readonly #shakes: ShakeReactions;
  #settings: PetInteractionSettings = {
    liftEnabled: true,
    shakeEnabled: true,
    interactionPacks: defaultInteractionPackRegistry,
  };
  #press?: Press;
  #quickTap?: QuickTap;
  #last = { moved: false, lifted: false };

  constructor(given: PetInteractionsGiven) {
    super(restingState);
    this.#given = given;
    this.#turns = new Turns(given.time);
    this.#shakes = new ShakeReactions(given.time, given.random, (shake) => this.#show({ shake }));
    this.#longPresses = new LongPresses({
      random: given.random,
      modes: given.modes,
      host: {
        ...given,
        show: (scene) => this.#show({ scene }),
        showLiftAngle: (liftAngleDeg) => this.#show({ liftAngleDeg }),
        noteMoved: () => this.#show({ moved: true }),
        giveUp: () => this.end('invalid'),
        finish: () => this.#rest(),
      },
    });
    this.#allowPacks();
  }

  /** At the end of the page nothing may stay lifted or playing. */
  start(): Off {
    return () => {
      this.#press = undefined;
      this.#longPresses.cancel(this.#turns.next());
      this.#shakes.stop();
    };
  }

  /** Whether the last gesture moved the window. */
  didMove(): boolean {
    return this.#last.moved;
  }

  /** Whether the last gesture lifted the pet. */
  didActivateLift(): boolean {
    return this.#last.lifted;
  }

  configure(settings: PetInteractionSettings): void {
    const before = this.#settings;
    this.#settings = settings;
    if (settings.interactionPacks !== before.interactionPacks) this.#allowPacks();
    if (before.shakeEnabled && !settings.shakeEnabled) {
      this.#shakes.stop();
      if (this.#press) this.#press.shaking = undefined;
    }
    if (before.liftEnabled && !settings.liftEnabled) {
      this.#press?.waitForLift();
      if (this.#longPresses.isRunning) this.end('blur');
    }
  }

  /** True for a press that lifts the pet at once or soon. */
  press(button: number, { pointerId, point }: PointerSample, petCenter: ScreenPoint): boolean {
    const { liftEnabled, shakeEnabled } = this.#settings;
    const now = this.#given.time.now();
    const tap = this.#quickTap;
    if (button !== 0 && !(button === 1 && liftEnabled)) {
      this.forgetTap();
      return false;
    }
    const isBusy = this.#longPresses.isRunning || this.state.tossVisual.phase !== 'idle';
    if (isBusy || this.state.shake.phase !== 'idle') return false;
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

  /** `way` holds all points since the last move: a busy page gets several moves in one event. */
  move(sample: PointerSample, buttons: number, way: readonly WayPoint[] = []): void {
    const { pointerId, point } = sample;
    const press = this.#press;
    if (press?.state.pointerId !== pointerId) return;
    if (!(buttons & buttonMasks[press.button])) {
      if (this.#longPresses.stage !== 'fullscreen') this.end('pointer-up');
      return;
    }
    const now = this.#given.time.now();
    const steps = way.length ? way : [{ point, atMs: now }];
    if (steps.some((step) => this.#noticeShake(press, step))) return;
    const { liftEnabled } = this.#settings;
    if (liftEnabled && applyLongPressTime(press.state, now).phase !== press.state.phase) this.#lift();
    const next = stepPress(press.state, point, now, liftEnabled);
    const before = press.state;
    press.state = next ?? before;
    if (!next) this.end('invalid');
    else if (next.phase === 'lifted') this.#longPresses.move(sample);
    else if (next.phase === 'normal-drag') this.#drag(press, before);
  }

  /** No button is down any more. The page gets no event for an earlier release, so this may be another button's. */
  release(pointerId: number): void {
    const press = this.#press;
    if (press?.state.pointerId !== pointerId) return;
    const { phase, startedAtMs, latest } = press.state;
    const now = this.#given.time.now();
    const isTap =
      phase === 'pressing' && press.button === 0 && this.#settings.liftEnabled && isQuickTap(startedAtMs, now);
    this.end('pointer-up');
    this.#quickTap = isTap ? { releasedAtMs: now, point: latest } : undefined;
  }

  /** The system has taken the pointer away. */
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
    this.#last = { moved: this.state.moved, lifted: press.state.phase === 'lifted' };
    const { tossVisual, liftAngleDeg } = this.state;
    // The pet keeps its angle until main sends the next state of the toss.
    this.#show({
      ...letGo,
      ...(tossVisual.phase === 'lifted' && { tossVisual: { ...tossVisual, rotationDeg: liftAngleDeg } }),
    });
    press.drag?.end();
    if (outcome === 'lifted') this.#longPresses.release(turn);
    else this.#longPresses.cancel(turn);
  }

  /** Takes the toss's state from main. When the pet is home again, whatever the page still plays ends. */
  showToss(tossVisual: TossVisualState): void {
    this.#show({ tossVisual });
    const { stage = 'local' } = this.#longPresses;
    if (tossVisual.phase !== 'idle' || stage === 'local') return;
    if (this.#press) this.end('blur');
    this.#turns.next();
    this.#rest();
  }

  #show(changes: Partial<PetInteractionState>): void {
    const names = Object.keys(changes) as (keyof PetInteractionState)[];
    if (names.some((name) => changes[name] !== this.state[name])) this.patch(changes);
  }

  #allowPacks(): void {
    const { longPressModes, shakeReactions } = this.#settings.interactionPacks;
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
    press.shaking = allowsShake && press.shaking ? createShakeDetector(pointer, this.#given.time.now()) : undefined;
    this.#show({ gesturePhase: 'lifted', longPressMode: id });
  }

  #drag(press: Press, before: PressState): void {
    const { start, latest } = press.state;
    if (!press.drag) {
      press.waitForLift();
      press.drag = new WindowDrag(this.#given.api, press.turn, start, () => this.end('invalid'));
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
