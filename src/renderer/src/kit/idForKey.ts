/** Where a key leads in a list without ends; nowhere for any other key. */
export function idForKey<Id extends string>(key: string, current: Id | null, ids: readonly Id[]): Id | undefined {
  const index = current === null ? -1 : ids.indexOf(current);
  const steps: Readonly<Record<string, number>> = { Home: 0, End: -1, ArrowDown: index + 1, ArrowUp: index - 1 };
  const step = steps[key];
  return step === undefined ? undefined : ids.at(step % ids.length);
}
