import { drawNumber } from '../base/digests.ts';

const weightScale = 1_000_000;

interface Votes {
  likes: number;
  dislikes: number;
}

/**
 * Weight by votes: between half of what something without votes has and `most` times as much. Each recent choice, and
 * the penalty after a cool-down, makes it smaller.
 */
export function preferenceWeight({ likes, dislikes }: Votes, most: 1.5 | 2, rest = { recent: 0, penalty: false }) {
  const ratio = clamp([likes + 2, dislikes + 2], most);
  const divisor = ratio[1] * (1 + rest.recent) * (rest.penalty ? 2 : 1);
  return Math.max(1, Math.floor((ratio[0] * weightScale) / divisor));
}

/** Limits the ratio of the votes, in whole numbers, so that every machine gets the same weight. */
function clamp([likes, dislikes]: [number, number], most: 1.5 | 2): [number, number] {
  if (likes * 2 < dislikes) return [1, 2];
  return likes > dislikes * most ? [most * 2, 2] : [likes, dislikes];
}

export const combineWeights = (one: number, other: number) => Math.max(1, Math.floor((one * other) / weightScale));

/** Draws some of the keys, the heavy ones more often. The same seed and weights draw the same keys on every machine. */
export function weightedDeterministicDraw<Key extends string>(
  weights: ReadonlyMap<Key, number>,
  seedKey: readonly (string | number)[],
  wanted: number,
): Key[] {
  const waiting = [...weights].sort(([one], [other]) => (one < other ? -1 : 1));
  const drawn: Key[] = [];
  while (waiting.length > 0 && drawn.length < wanted) {
    const total = waiting.reduce((sum, [, weight]) => sum + weight, 0);
    let target = drawNumber(total, JSON.stringify(seedKey), drawn.length);
    const index = waiting.findIndex(([, weight]) => {
      target -= weight;
      return target < 0;
    });
    drawn.push(...waiting.splice(index, 1).map(([key]) => key));
  }
  return drawn;
}
