// Loaded into the main process before the application: notes how long its event loop keeps others waiting.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';

const resolution = 1;
const delay = monitorEventLoopDelay({ resolution });
let measuring = false;
process.on('SIGUSR2', () => {
  measuring = !measuring;
  if (measuring) {
    delay.reset();
    delay.enable();
    return;
  }
  delay.disable();
  const milliseconds = delay.percentile(95) / 1e6 - resolution;
  writeFileSync(join(process.env.VANTREL_USER_DATA_DIR ?? '', 'event-loop-delay'), String(milliseconds));
});
