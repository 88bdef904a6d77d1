import type { Off } from '../../../../shared/emitter.ts';
import type { PageTime } from '../gestures/turns.ts';

/** Shows one frame after the other, each for its time in milliseconds. The last one stays. */
export function playFilm(times: readonly number[], show: (drawing: number) => void, time: PageTime): Off {
  const started = time.now();
  const ends = times.map((_, drawing) => times.slice(0, drawing + 1).reduce((sum, ms) => sum + ms));
  let waiting: Off = () => {};
  const next = () => {
    const passed = time.now() - started;
    // A busy page skips the frames that it has missed.
    const due = ends.findIndex((end) => end > passed);
    const drawing = due < 0 ? times.length - 1 : due;
    show(drawing);
    if (drawing < times.length - 1) waiting = time.after(ends[drawing]! - passed, next);
  };
  next();
  return () => waiting();
}
