/**
 * Preloaded into the application: moves its clock ahead by the milliseconds in the file `VANTREL_TEST_TIME`. Timers of
 * a minute or more end when that clock passes their end; shorter ones take their real time.
 */
import { readFileSync } from 'node:fs';

const file = process.env.VANTREL_TEST_TIME;
const longMs = 60_000;
const MachineDate = Date;
const wait = globalThis.setTimeout;
const repeat = globalThis.setInterval;
const stop = globalThis.clearTimeout;

let aheadMs = 0;
const look = () => {
  // The file is empty for a moment while the test writes it.
  aheadMs = Number((file && readFileSync(file, 'utf8')) || aheadMs);
};
const now = () => MachineDate.now() + aheadMs;

interface Wait {
  endsAt: number;
  periodMs?: number;
  run(): void;
}
const waits = new Map<unknown, Wait>();

const begin = (instead: typeof wait | typeof repeat, isRepeated: boolean) =>
  function start(run: (...given: unknown[]) => void, ms = 0, ...given: unknown[]) {
    if (ms < longMs) return instead(run, ms, ...given);
    // A real timer that never ends, so that callers can clear or unref it like any other.
    const timer = instead(() => {}, 2 ** 31 - 1);
    waits.set(timer, { endsAt: now() + ms, run: () => run(...given), ...(isRepeated && { periodMs: ms }) });
    return timer;
  };
const end = (timer: Parameters<typeof stop>[0]) => {
  waits.delete(timer);
  stop(timer);
};

look();
globalThis.Date = new Proxy(MachineDate, {
  apply: () => new MachineDate(now()).toString(),
  construct: (_, given) => Reflect.construct(MachineDate, given.length ? given : [now()]),
  get: (_, name) => (name === 'now' ? now : Reflect.get(MachineDate, name)),
});
Object.assign(globalThis, {
  setTimeout: begin(wait, false),
  setInterval: begin(repeat, true),
  clearTimeout: end,
  clearInterval: end,
});

repeat(() => {
  look();
  for (const [timer, { endsAt, periodMs, run }] of waits) {
    if (endsAt > now()) continue;
    if (periodMs) waits.set(timer, { endsAt: now() + periodMs, periodMs, run });
    else end(timer as Parameters<typeof stop>[0]);
    run();
  }
}, 50).unref();
