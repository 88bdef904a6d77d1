import { clamp } from '../../../../shared/curves.ts';
import { knownShakeReactionIds, type ShakeReactionId } from '../../../../shared/interactionPacks.ts';

/** The reactions that are left in this round, and the last one that was drawn. */
export interface ShakeBag {
  remaining: readonly ShakeReactionId[];
  last?: ShakeReactionId;
}

export const emptyShakeBag: ShakeBag = { remaining: [] };

/** Draws each allowed reaction once a round, in order from a random start and direction, and none twice in a row. */
export function drawShakeReaction(
  bag: ShakeBag,
  random: () => number,
  allowed: readonly ShakeReactionId[] = knownShakeReactionIds,
): { reaction: ShakeReactionId; bag: ShakeBag } {
  const isAllowlist =
    allowed.length > 0 &&
    new Set(allowed).size === allowed.length &&
    allowed.every((id) => knownShakeReactionIds.includes(id));
  if (!isAllowlist) throw new RangeError('shake reactions must be a non-empty unique allowlist');
  const isGoingOn = bag.remaining.length > 0 && bag.remaining.every((id) => allowed.includes(id));
  const [reaction, ...remaining] = isGoingOn ? bag.remaining : newRound(allowed, bag.last, random);
  return { reaction: reaction!, bag: { remaining, last: reaction! } };
}

function newRound(allowed: readonly ShakeReactionId[], last: ShakeReactionId | undefined, random: () => number) {
  const count = allowed.length;
  const start = Math.min(count - 1, Math.floor(clamp(random(), 0, 0.999999) * count));
  const step = random() < 0.5 ? -1 : 1;
  const round = allowed.map((_, index) => allowed[(start + index * step + count * count) % count]!);
  const [first, second, ...rest] = round;
  return first === last && second ? [second, first!, ...rest] : round;
}
