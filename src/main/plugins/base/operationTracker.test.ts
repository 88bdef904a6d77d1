/*
 * Tests the tracker with operations that stay open until the test calls `finish`, so it can look
 * at the state between start and end. The first test follows one plugin through work, block and
 * release; the second runs the same steps for both kinds of block.
 */
import { expect, test } from 'vitest';
import { PluginOperationTracker } from './operationTracker.ts';

test('a plugin at work cannot be blocked, and a blocked one begins nothing but what has to end with it', async () => {
  const tracker = new PluginOperationTracker();
  let finish = (_: string) => {};
  const work = () => new Promise<string>((resolve) => (finish = resolve));
  const first = tracker.run('agent.codex', work);
  const failing = tracker.run('agent.codex', () => Promise.reject(new Error('Broken')));
  await expect(failing).rejects.toThrow('Broken');
  // The failed operation has lowered the count from 2 to 1, so the plugin is still busy with
  // `first`.
  expect([tracker.isBusy('agent.codex'), tracker.tryBlock('agent.codex'), tracker.tryBlockAll()]).toEqual([
    true,
    undefined,
    undefined,
  ]);
  finish('done');
  expect([await first, tracker.isBusy('agent.codex')]).toEqual(['done', false]);

  const release = tracker.tryBlock('agent.codex');
  expect([tracker.tryBlock('agent.codex'), tracker.tryBlockAll()]).toEqual([undefined, undefined]);
  let runs = 0;
  const run = (bypass?: boolean) => tracker.run('agent.codex', () => ++runs, bypass);
  await expect(run()).rejects.toMatchObject({
    name: 'PluginOperationBlockedError',
    message: 'Plugin operation blocked during lifecycle change: agent.codex',
    pluginId: 'agent.codex',
    runtimeCode: 'DEPENDENCY_UNAVAILABLE',
  });
  const pause = tracker.run('agent.codex', work, true);
  // Elements are evaluated in order: `runs` is read as 0 before the bypassing run raises it to 1,
  // and `pause` still keeps the plugin busy.
  expect([runs, await run(true), tracker.isBusy('agent.codex')]).toEqual([0, 1, true]);
  finish('');
  await pause;
  release?.();
  expect(await run()).toBe(2);
});

test('a block of all holds everybody, and releasing a block twice leaves the next one alone', async () => {
  const tracker = new PluginOperationTracker();
  for (const block of [() => tracker.tryBlockAll(), () => tracker.tryBlock('agent.codex')]) {
    const release = block();
    release?.();
    const next = block();
    // A late second call, which must not end the block that `next` holds.
    release?.();
    expect([typeof next, block()]).toEqual(['function', undefined]);
    await expect(tracker.run('agent.codex', () => 1)).rejects.toThrow('blocked');
    next?.();
    expect(await tracker.run('agent.codex', () => 1)).toBe(1);
  }
});
