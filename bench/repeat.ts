/** Median time of a run, in milliseconds. */
export function timeOf(run: (index: number) => unknown, runs = 200): number {
  const times = Array.from({ length: runs }, (_, index) => {
    const started = performance.now();
    run(index);
    return performance.now() - started;
  });
  return percentile(times, 0.5);
}

/**
 * Half of 200 values gives index 100 of the sorted copy. An empty list, or a part of 1, gives NaN.
 */
export const percentile = (values: number[], part: number): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * part)] ?? Number.NaN;
