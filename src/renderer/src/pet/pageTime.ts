import { forgetStyles } from './forgetStyles.ts';
import type { PageTime } from './gestures/turns.ts';

/** `forgetStyles` costs as much as a few steps, and so many steps leave some 15 megabytes behind. */
const stepsToForget = 400;
let steps = 0;

/** Everything that moves the pet uses these timers, so the steps are counted here. */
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
