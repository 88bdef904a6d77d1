import type { CharacterAmbientMotionId } from '../../../../shared/characterResources/catalog.ts';
import { clampShare } from '../../../../shared/curves.ts';

/** What the pet does by itself: blink, stir, doze off and wake up. */

/** All in milliseconds. */
export const idleMotionTiming = {
  settlingAfterMs: 30_000,
  drowsyAfterMs: 240_000,
  sleepAfterMs: 300_000,
  pokeMs: 440,
  wakeMs: 650,
  blinkMs: 150,
  ambientDelayMs: { settling: { minimum: 12_000, range: 8000 }, drowsy: { minimum: 18_000, range: 7000 } },
  blinkDelayMinMs: 2600,
  blinkDelayRangeMs: 3200,
  ambientDurationMs: {
    calm: 0,
    'breathing-shift': 2400,
    'curious-lean': 2400,
    'soft-settle': 2400,
    'sleepy-nod': 2400,
    doze: 2300,
  },
} as const;

export type AmbientGesture = CharacterAmbientMotionId | 'doze';
type QuietPhase = 'settling' | 'drowsy';

export const ambientGestureBags: Readonly<Record<QuietPhase, readonly AmbientGesture[]>> = {
  settling: ['breathing-shift', 'breathing-shift', 'curious-lean', 'soft-settle'],
  drowsy: ['breathing-shift', 'soft-settle', 'sleepy-nod', 'sleepy-nod', 'doze'],
};

export interface PetBehaviorState {
  poked: boolean;
  hovered: boolean;
  waking: boolean;
  asleep: boolean;
  ambient: AmbientGesture | 'calm';
  idlePhase: 'awake' | QuietPhase | 'sleeping';
  /** Counts gestures, so that the same one plays again. */
  ambientRevision: number;
  blinking: boolean;
  reducedMotion: boolean;
  /** Counts interactions. Each restarts the time until the pet falls asleep. */
  activityRevision: number;
}

export const calmBehavior = (reducedMotion: boolean): PetBehaviorState => ({
  poked: false,
  hovered: false,
  waking: false,
  asleep: false,
  ambient: 'calm',
  idlePhase: 'awake',
  ambientRevision: 0,
  blinking: false,
  reducedMotion,
  activityRevision: 0,
});

export type PetBehaviorEvent =
  | { type: 'interacted' }
  | { type: 'hover-changed'; hovered: boolean }
  | { type: 'poke-changed'; poked: boolean }
  | { type: 'wake-finished' }
  | { type: 'sleep-started' }
  | { type: 'idle-phase-changed'; phase: QuietPhase }
  | { type: 'ambient-changed'; ambient: PetBehaviorState['ambient'] }
  | { type: 'blink-changed'; blinking: boolean }
  | { type: 'reduced-motion-changed'; reduced: boolean };

function changesOf(state: PetBehaviorState, event: PetBehaviorEvent): Partial<PetBehaviorState> {
  switch (event.type) {
    case 'interacted':
      return {
        asleep: false,
        waking: state.asleep || state.waking,
        ambient: 'calm',
        idlePhase: 'awake',
        activityRevision: state.activityRevision + 1,
      };
    case 'hover-changed':
      return { hovered: event.hovered };
    case 'poke-changed':
      // A poke ends the waking up.
      return { poked: event.poked, waking: state.waking && !event.poked };
    case 'wake-finished':
      return { waking: false };
    case 'sleep-started':
      return { asleep: true, waking: false, ambient: 'calm', idlePhase: 'sleeping', blinking: false };
    case 'idle-phase-changed':
      return state.asleep ? {} : { idlePhase: event.phase };
    case 'ambient-changed':
      if (state.reducedMotion) return {};
      return { ambient: event.ambient, ambientRevision: state.ambientRevision + (event.ambient === 'calm' ? 0 : 1) };
    case 'blink-changed':
      return state.reducedMotion ? {} : { blinking: event.blinking };
    case 'reduced-motion-changed':
      return { reducedMotion: event.reduced, ...(event.reduced && { ambient: 'calm', blinking: false }) };
  }
}

/** The same state when nothing changes. */
export function petBehaviorReducer(state: PetBehaviorState, event: PetBehaviorEvent): PetBehaviorState {
  const changes = changesOf(state, event);
  const names = Object.keys(changes) as (keyof PetBehaviorState)[];
  return names.some((name) => changes[name] !== state[name]) ? { ...state, ...changes } : state;
}

export type PetStatus = 'idle' | 'thinking' | 'talking' | 'error';

/** What decides from outside what the pet does. */
export interface PetSituation {
  /** The state of the conversation. */
  status: PetStatus;
  dragging: boolean;
  docked: boolean;
  /** A sticker or a reaction to a shake is playing, so the pet does nothing by itself. */
  suspended: boolean;
}

/** Events that come after a while. The wait starts again whenever `since` changes. */
export interface PetPlan {
  since: string;
  afterMs: (random: () => number) => number;
  events: (random: () => number) => PetBehaviorEvent[];
}

const within = (random: () => number, minimum: number, range: number) => minimum + clampShare(random()) * range;

const drawGesture = (phase: QuietPhase, random: () => number): PetBehaviorEvent => {
  const bag = ambientGestureBags[phase];
  const index = Math.min(bag.length - 1, Math.floor(clampShare(random()) * bag.length));
  return { type: 'ambient-changed', ambient: bag[index]! };
};

const { settlingAfterMs, drowsyAfterMs, sleepAfterMs, pokeMs, wakeMs, blinkMs, ambientDelayMs, ambientDurationMs } =
  idleMotionTiming;

const wayToSleep: Record<PetBehaviorState['idlePhase'], Omit<PetPlan, 'since'> | null> = {
  awake: {
    afterMs: () => settlingAfterMs,
    events: (random) => [{ type: 'idle-phase-changed', phase: 'settling' }, drawGesture('settling', random)],
  },
  settling: {
    afterMs: () => drowsyAfterMs - settlingAfterMs,
    events: () => [
      { type: 'idle-phase-changed', phase: 'drowsy' },
      { type: 'ambient-changed', ambient: 'sleepy-nod' },
    ],
  },
  drowsy: { afterMs: () => sleepAfterMs - drowsyAfterMs, events: () => [{ type: 'sleep-started' }] },
  sleeping: null,
};

function planSleep(state: PetBehaviorState, { docked, dragging, status }: PetSituation): PetPlan | null {
  const next = wayToSleep[state.idlePhase];
  if (!next || docked || dragging || status !== 'idle' || state.asleep || state.hovered) return null;
  return { since: `${state.idlePhase} ${state.activityRevision}`, ...next };
}

const soon = (since: string, milliseconds: number, event: PetBehaviorEvent): PetPlan => ({
  since,
  afterMs: () => milliseconds,
  events: () => [event],
});

function planGesture(state: PetBehaviorState, situation: PetSituation): PetPlan | null {
  const { idlePhase: phase, ambient, poked, waking, asleep, hovered, reducedMotion } = state;
  const { status, dragging, docked, suspended } = situation;
  const isBusy = poked || waking || asleep || hovered || dragging || docked || suspended || status !== 'idle';
  const end: PetBehaviorEvent = { type: 'ambient-changed', ambient: 'calm' };
  if (isBusy || reducedMotion || (phase !== 'settling' && phase !== 'drowsy')) {
    return ambient === 'calm' ? null : soon('over', 0, end);
  }
  if (ambient !== 'calm') return soon(`${ambient} ${state.ambientRevision}`, ambientDurationMs[ambient], end);
  const { minimum, range } = ambientDelayMs[phase];
  return {
    since: `${phase} ${state.ambientRevision}`,
    afterMs: (random) => within(random, minimum, range),
    events: (random) => [drawGesture(phase, random)],
  };
}

function planBlink(state: PetBehaviorState, { dragging, docked, suspended }: PetSituation): PetPlan | null {
  const { blinking, reducedMotion, asleep } = state;
  const open: PetBehaviorEvent = { type: 'blink-changed', blinking: false };
  if (reducedMotion || dragging || suspended || (asleep && !docked)) return blinking ? soon('over', 0, open) : null;
  if (blinking) return soon('shut', blinkMs, open);
  return {
    since: 'open',
    afterMs: (random) => within(random, idleMotionTiming.blinkDelayMinMs, idleMotionTiming.blinkDelayRangeMs),
    events: () => [{ type: 'blink-changed', blinking: true }],
  };
}

/** A hand that takes the pet ends the waking up, which would begin anew when it lets go. */
const planWake = ({ waking }: PetBehaviorState, { dragging }: PetSituation): PetPlan | null =>
  waking ? soon(dragging ? 'over' : 'waking', dragging ? 0 : wakeMs, { type: 'wake-finished' }) : null;

/** The next events of sleep, pokes, waking, gestures and blinks. */
export const planBehavior = (state: PetBehaviorState, situation: PetSituation) => ({
  sleep: planSleep(state, situation),
  poke: state.poked ? soon('poked', pokeMs, { type: 'poke-changed', poked: false }) : null,
  wake: planWake(state, situation),
  gesture: planGesture(state, situation),
  blink: planBlink(state, situation),
});

export type VisualBehavior =
  'poked' | 'dragging' | 'waking' | 'hovered' | 'sleeping' | Exclude<PetStatus, 'idle'> | PetBehaviorState['ambient'];

export interface PetVisualPlan {
  base: PetStatus;
  reaction: 'poked' | 'dragging' | 'waking' | 'hovered' | 'none';
  ambient: PetBehaviorState['ambient'] | 'sleeping';
  visualBehavior: VisualBehavior;
  canBlink: boolean;
  canGaze: boolean;
}

/** Of all that the pet does at the same time, the one thing that it shows. */
export function planPetVisual(
  { poked, waking, hovered, asleep, ambient, reducedMotion }: PetBehaviorState,
  { status, dragging, docked }: PetSituation,
): PetVisualPlan {
  const isSleeping = asleep && !docked;
  const visualBehavior = ((): VisualBehavior => {
    if (poked) return 'poked';
    if (dragging) return 'dragging';
    if (docked) return 'calm';
    if (status !== 'idle') return status;
    if (waking) return 'waking';
    if (hovered) return 'hovered';
    return isSleeping ? 'sleeping' : ambient;
  })();
  return {
    base: status,
    reaction: poked ? 'poked' : dragging ? 'dragging' : waking ? 'waking' : hovered ? 'hovered' : 'none',
    ambient: isSleeping ? 'sleeping' : docked ? 'calm' : ambient,
    visualBehavior,
    canBlink: !reducedMotion && !dragging && !isSleeping,
    canGaze: !reducedMotion && ['calm', 'hovered', 'waking'].includes(visualBehavior),
  };
}
