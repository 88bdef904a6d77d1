import { type Off, together } from '../../../../shared/emitter.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import type { PageTime } from '../gestures/turns.ts';
import type { PetStatus, VisualBehavior } from './petBehavior.ts';

/**
 * The pet's repeated moves. An endless CSS animation keeps the processor busy even between two breaths; these moves
 * are drawn step by step, and nothing is drawn in between.
 */

export const gentleBeatMs = 100;

/** Milliseconds until the next multiple of `beatMs`. Moves keep to these, so that one frame draws the steps of all. */
export function untilBeat(time: PageTime, beatMs: number): number {
  const left = beatMs - (time.now() % beatMs);
  // The timer may have fired just before the beat that it was set for.
  return left < beatMs / 4 ? left + beatMs : left;
}

/** The selector of each part that moves, and the style property that moves it. */
const parts = {
  figure: ['.pet-figure', 'transform'],
  /** The fin or the large ornament; `smallPiece` is the small ornament. */
  piece: ['.pet-piece-0', 'transform'],
  smallPiece: ['.pet-piece-1', 'transform'],
  mouth: ['.pet-mouth', 'transform'],
  eyes: ['.pet-eyes', 'transform'],
  snore: ['.pet-snore', '--rise'],
  /** The style sheet applies it along the edge that the pet walks on. */
  stroll: ['.pet-figure', '--stroll'],
} as const;

/** The value of the style property after a share of the move, 0 to 1. */
type Pose = (share: number) => string;

export interface Move {
  periodMs: number;
  /** The moving part of the period; the pet rests for the remainder. */
  drawnMs: number;
  stepMs: number;
  poses: Partial<Record<keyof typeof parts, Pose>>;
  /** How often the move is played. Without a limit by default. */
  times?: number;
  startsAfterMs?: number;
}

const turn = (degrees: number) => `rotate(${degrees.toFixed(2)}deg)`;
const stretch = (share: number) => `scale(${(1 - 0.4 * share).toFixed(4)}, ${(1 + share).toFixed(4)})`;
/** From 0 to 1 and back. */
const swell = (share: number) => Math.sin(Math.PI * share) ** 2;

/** To one side, and a little less to the other. */
const sway =
  (degrees: number): Pose =>
  (share) =>
    turn(degrees * Math.sin(2 * Math.PI * share) * (1 - 0.5 * share));
const rock =
  (degrees: number): Pose =>
  (share) =>
    turn(degrees * Math.sin(2 * Math.PI * share));
const breathe =
  (depth: number): Pose =>
  (share) =>
    stretch(depth * swell(share));
const bob =
  (height: number): Pose =>
  (share) =>
    `translateY(${(-height * swell(share)).toFixed(2)}px)`;
const hop =
  (height: number): Pose =>
  (share) =>
    `${bob(height)(share)} ${stretch(0.012 * height * (swell(share) - 0.5))}`;
const blink: Pose = (share) => `scaleY(${(1 - 0.9 * swell(share)).toFixed(3)})`;
const chew: Pose = (share) => `scaleY(${(1 - 0.6 * swell(share)).toFixed(3)})`;

/** A short move, and then a pause. */
const atRest = (periodMs: number, poses: Move['poses'], steps = 5, stepMs = 90): Move => ({
  periodMs,
  drawnMs: steps * stepMs,
  stepMs,
  poses,
});
/** A move without a pause. The step is short because a speaking mouth needs four of them. */
const lively = (periodMs: number, poses: Move['poses'], times?: number, stepMs = 65): Move => ({
  periodMs,
  drawnMs: periodMs,
  stepMs,
  poses,
  times,
});
/** With fewer steps, which nobody notices when something moves by a few pixels only. */
const gentle = (periodMs: number, poses: Move['poses'], times?: number) => lively(periodMs, poses, times, gentleBeatMs);

type Moves = Readonly<Record<CharacterId, readonly Move[]>>;

const calm: Moves = {
  mossbell: [atRest(4600, { piece: sway(7), figure: breathe(0.02) })],
  brindel: [atRest(4400, { piece: sway(6), figure: breathe(0.02) }, 4), atRest(3900, { smallPiece: sway(-7) }, 4)],
};

const asleep = [atRest(5000, { figure: breathe(0.035), snore: (share) => share.toFixed(3) }, 3, 280)];

// The pet calms down when the pointer stays on it.
const noticingMs = 8800;
const calmAgain = (id: CharacterId) => calm[id].map((move) => ({ ...move, startsAfterMs: noticingMs + 500 }));

const byBehavior: Partial<Record<VisualBehavior, Moves>> = {
  calm,
  hovered: {
    mossbell: [
      gentle(1100, { figure: hop(4) }, noticingMs / 1100),
      gentle(680, { piece: sway(10) }, Math.floor(noticingMs / 680)),
      ...calmAgain('mossbell'),
    ],
    brindel: [
      gentle(1100, { figure: hop(4), piece: sway(6), smallPiece: sway(-8) }, noticingMs / 1100),
      ...calmAgain('brindel'),
    ],
  },
  thinking: {
    mossbell: [lively(1700, { figure: rock(2.5), piece: rock(-5) })],
    brindel: [
      lively(1700, { figure: rock(2.5) }),
      lively(1550, { smallPiece: rock(7) }),
      lively(1850, { piece: rock(6) }),
    ],
  },
  talking: {
    mossbell: [lively(720, { figure: hop(2.5), piece: rock(6) }), lively(260, { mouth: chew })],
    brindel: [
      lively(720, { figure: hop(2.5) }),
      lively(260, { mouth: chew }),
      lively(820, { piece: rock(5), smallPiece: rock(-6) }),
    ],
  },
  sleeping: { mossbell: asleep, brindel: asleep },
};

const stroll: Pose = (share) => `${(3 * Math.sin(2 * Math.PI * share)).toFixed(2)}px`;
// The window moves too, by sixty pixels a second, so nobody would notice more steps.
const strolling = [lively(3200, { stroll }, undefined, 400)];
const hanging = [lively(2200, { figure: rock(6) })];

/** The moves of `FallbackPet`. */
export const standInMoves: Readonly<Record<Exclude<PetStatus, 'error'>, readonly Move[]>> = {
  idle: [atRest(3600, { figure: bob(3) }, 8)],
  thinking: [lively(1700, { figure: rock(3) })],
  talking: [lively(720, { figure: hop(3) }), lively(260, { mouth: chew }), atRest(2600, { eyes: blink }, 3, 50)],
};

interface MoveOccasion {
  characterId: CharacterId;
  behavior: VisualBehavior;
  /** It hangs from the pointer. */
  isHeld: boolean;
  isOnPatrol: boolean;
}

export function movesFor({ characterId, behavior, isHeld, isOnPatrol }: MoveOccasion): readonly Move[] {
  if (isHeld) return hanging;
  return isOnPatrol ? strolling : (byBehavior[behavior]?.[characterId] ?? []);
}

/** Plays moves until the returned function is called, which also takes their styles away. */
export function playMoves(view: Element, moves: readonly Move[], time: PageTime): Off {
  return together(...moves.map((move) => playMove(view, move, time)));
}

function playMove(view: Element, move: Move, time: PageTime): Off {
  const { periodMs, drawnMs, stepMs, poses, times = Infinity, startsAfterMs = (periodMs - drawnMs) / 2 } = move;
  const steps = Math.round(drawnMs / stepMs);
  const moved = (Object.keys(poses) as (keyof typeof parts)[]).map((part) => {
    const [selector, property] = parts[part];
    const values = Array.from({ length: steps }, (_, step) => poses[part]!((step + 1) / steps));
    return { selector, style: view.querySelector<HTMLElement | SVGElement>(selector)?.style, property, values };
  });
  const clear = () => {
    for (const { style, property } of moved) style?.removeProperty(property);
  };
  const show = (step: number) => {
    for (const { style, property, values } of moved) style?.setProperty(property, values[step]!);
  };
  let waiting: Off = () => {};
  const wait = (milliseconds: number, run: () => void) => {
    waiting = time.after(milliseconds, run);
  };
  const play = (played: number, step = 0) => {
    if (played === times) return clear();
    show(step);
    const isLast = step + 1 === steps;
    const rest = isLast ? periodMs - drawnMs : 0;
    wait(untilBeat(time, stepMs) + rest, () => (isLast ? play(played + 1) : play(played, step + 1)));
  };
  wait(startsAfterMs, () => play(0));
  return () => {
    waiting();
    clear();
  };
}
