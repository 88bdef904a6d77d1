/*
 * Drives a feature through switching, readiness and failing steps, and compares the order in which
 * its start and stop ran. Each test gets its own lamp, whose log and planned failures are shared
 * with the step functions.
 */
import { expect, test } from 'vitest';
import { SwitchableFeature } from './switchableFeature.ts';

function lamp() {
  const seen: string[] = [];
  const failures: string[] = [];
  const step = async (name: string) => {
    // Gives way once, so that overlapping steps would show in the log.
    await Promise.resolve();
    seen.push(name);
    // Each step uses up one entry, matching or not. With an empty list nothing fails.
    if (failures.shift() === name) throw new Error(`${name} failed`);
  };
  const feature = new SwitchableFeature({
    start: async () => {
      await step('start');
      return { shines: () => true };
    },
    stop: async () => {
      // Logged before the stop itself: "dark" proves that the feature was out of reach by then.
      seen.push(feature.isRunning ? 'light' : 'dark');
      await step('stop');
    },
  });
  return { feature, seen, failures };
}

test('a feature runs while it is both switched on and ready', async () => {
  const { feature, seen } = lamp();
  await feature.setActive(true);
  expect(seen).toEqual([]);
  expect(feature.answers).toBeUndefined();
  await feature.setReady();
  await feature.setReady();
  expect(feature.isRunning).toBe(true);
  expect(seen).toEqual(['start']);
});

test('switched off during its start, it starts, then stops; nobody reaches it meanwhile', async () => {
  const { feature, seen } = lamp();
  // The last call waits its turn, so it cannot cancel the start before it.
  await Promise.all([feature.setReady(), feature.setActive(true), feature.setActive(false)]);
  expect(seen).toEqual(['start', 'dark', 'stop']);
  expect(feature.isRunning).toBe(false);
});

test('a failure reaches its own caller, and the next attempt works', async () => {
  const { feature, failures, seen } = lamp();
  failures.push('start', '', 'stop');
  await feature.setReady();
  await expect(feature.setActive(true)).rejects.toThrow('start failed');
  // The failed start left nothing running, so the same call starts again.
  await feature.setActive(true);
  expect(feature.isRunning).toBe(true);
  await expect(feature.setActive(false)).rejects.toThrow('stop failed');
  expect(feature.isRunning).toBe(false);
  expect(seen).toEqual(['start', 'start', 'dark', 'stop']);
});
