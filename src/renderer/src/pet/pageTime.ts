import { forgetStyles } from './forgetStyles.ts';
import type { PageTime } from './gestures/turns.ts';

/** To forget costs as much as a few steps; what these leave behind is some 15 megabytes. */
const stepsToForget = 400;
let steps = 0;

/** Whatever moves the pet comes through here. */
const step = (run: () => void) => () => {
  if (++steps % stepsToForget === 0) forgetStyles();
  run();
};

export const pageTime: PageTime = {
  now: () => performance.now(),
  after(milliseconds, run) {
    const timer = setTimeout(step(run), milliseconds);
    return () => clearTimeout(timer);
  },
  nextFrame(run) {
    const frame = requestAnimationFrame(step(run));
    return () => cancelAnimationFrame(frame);
  },
};
