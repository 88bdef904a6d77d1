// Preloaded into the main process: records its event loop delay, and the intervals of the timers that move the pet.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';

const resolution = 1;
const frame = 16;
const delay = monitorEventLoopDelay({ resolution });
/** @type {number[]} */
let intervals = [];

const { setInterval } = globalThis;
/** @param {() => void} run @param {number} milliseconds */
const setWatchedInterval = (run, milliseconds) => {
  if (milliseconds !== frame) return setInterval(run, milliseconds);
  let before = performance.now();
  return setInterval(() => {
    intervals.push(performance.now() - before);
    before = performance.now();
    run();
  }, milliseconds);
};
globalThis.setInterval = /** @type {typeof setInterval} */ (setWatchedInterval);

let measuring = false;
process.on('SIGUSR2', () => {
  measuring = !measuring;
  if (measuring) {
    delay.reset();
    delay.enable();
    intervals = [];
    return;
  }
  delay.disable();
  intervals.sort((a, b) => a - b);
  const record = {
    eventLoopDelay: delay.percentile(95) / 1e6 - resolution,
    frameInterval: intervals[Math.floor(intervals.length * 0.95)],
  };
  writeFileSync(join(process.env.VANTREL_USER_DATA_DIR ?? '', 'main-record'), JSON.stringify(record));
});
