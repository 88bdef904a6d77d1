export type Orientation = 'vertical' | 'horizontal';

const arrows = { vertical: ['ArrowUp', 'ArrowDown'], horizontal: ['ArrowLeft', 'ArrowRight'] } as const;

interface Walk<Id extends string> {
  current: Id | null;
  ids: readonly Id[];
  orientation?: Orientation;
}

/** The id that an arrow key, Home or End moves to. The list wraps around. Undefined for other keys. */
export function idForKey<Id extends string>(
  key: string,
  { current, ids, orientation = 'vertical' }: Walk<Id>,
): Id | undefined {
  const [back, on] = arrows[orientation];
  const index = current === null ? -1 : ids.indexOf(current);
  const steps: Readonly<Record<string, number>> = { Home: 0, End: -1, [on]: index + 1, [back]: index - 1 };
  const step = steps[key];
  return step === undefined ? undefined : ids.at(step % ids.length);
}
