/*
 * Draws modes from a shuffled cycle and shuffles a new one when it runs out. The bag is never
 * changed in place: the caller must keep the returned one for the next draw.
 */
import { type LongPressModeId, longPressModeIds } from '../../../../shared/interactionPacks.ts';

/** The modes that are left in this cycle, and the last one that was drawn. */
export interface LongPressBag {
  remaining: readonly LongPressModeId[];
  previous?: LongPressModeId;
}

export const emptyLongPressBag: LongPressBag = { remaining: [] };

/** Each mode once before any comes again, and never one twice in a row. */
export function drawLongPressMode(
  bag: LongPressBag,
  modes: readonly LongPressModeId[],
  random: () => number,
): { mode: LongPressModeId; bag: LongPressBag } {
  if (modes.length === 0) throw new RangeError('long-press modes must not be empty');
  if (new Set(modes).size < modes.length) throw new RangeError('long-press modes must be unique');
  if (!modes.every((id) => longPressModeIds.includes(id))) throw new RangeError('long-press mode is not registered');
  // A bag that still holds modes is used without comparing it to `modes`, so start with an empty
  // bag when the list changes.
  const [mode, ...remaining] = bag.remaining.length > 0 ? bag.remaining : newCycle(modes, bag.previous, random);
  if (!mode) throw new RangeError('long-press selection bag is empty');
  return { mode, bag: { remaining, previous: mode } };
}

function newCycle(modes: readonly LongPressModeId[], previous: LongPressModeId | undefined, random: () => number) {
  const cycle = [...modes];
  const swap = (one: number, other: number) => {
    [cycle[one], cycle[other]] = [cycle[other]!, cycle[one]!];
  };
  // Each place swaps with itself or a later one: at place 0 of 6, a draw of 0.5 picks index 3.
  for (let place = 0; place < cycle.length - 1; place++) {
    const drawn = random();
    // Written as a negation so that NaN fails too.
    if (!(drawn >= 0 && drawn < 1)) throw new RangeError('long-press random value must be finite in [0, 1)');
    swap(place, place + Math.floor(drawn * (cycle.length - place)));
  }
  if (cycle.length > 1 && cycle[0] === previous) swap(0, 1);
  return cycle;
}
