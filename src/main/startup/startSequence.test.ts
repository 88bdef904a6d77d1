import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { StartSequence, type StartStep } from './startSequence.ts';

function sequence() {
  const seen: string[] = [];
  const clock = new ManualClock();
  const log = { logInfo: () => {}, logError: (_: string, error: unknown) => void seen.push(String(error)) };
  const step = (name: string, during?: () => unknown): StartStep<string[]> => {
    return async (seen) => {
      seen.push(name);
      await during?.();
      return () => void seen.push(`no ${name}`);
    };
  };
  return { seen, step, clock, sequence: new StartSequence({ log, clock }) };
}

test('what starts ends in the opposite order, and a failure costs only its own step', async () => {
  const { seen, step, sequence: start } = sequence();
  const broken = () => {
    throw 'broken';
  };
  await start.run([step('calls'), step('chat', broken), step('pet')], seen);
  await Promise.all([start.stop(), start.stop()]);
  expect(seen).toEqual(['calls', 'chat', 'broken', 'pet', 'no pet', 'no calls']);
});

test('a quit during the start lets the current step finish and begins no other', async () => {
  const { seen, step, sequence: start } = sequence();
  let stopped: Promise<void> | undefined;
  await start.run(
    [
      step('calls', () => {
        stopped = start.stop();
      }),
      step('pet'),
    ],
    seen,
  );
  await stopped;
  expect(seen).toEqual(['calls', 'no calls']);
});

test('what does not end holds up neither the others nor, for long, the application', async () => {
  const { seen, step, clock, sequence: start } = sequence();
  const never = () => new Promise<never>(() => {});
  void start.run([step('pet'), () => never, step('chat', never)], seen);
  await expect.poll(() => seen).toEqual(['pet', 'chat']);
  const stopped = start.stop();
  expect(seen.at(-1)).toBe('no pet');
  clock.advance(10_000);
  await stopped;
  expect(seen.at(-1)).toMatch('did not end');
});
