/*
 * Runs generated modules for real and compares what their hooks ask of the application. The start
 * helper imports the text as a data URL and records calls instead of carrying them out; the tests
 * then walk through the lifecycle, including steps that must fail.
 */
import { expect, test } from 'vitest';
import { remoteOptionalPluginIds } from './builtinManifests.ts';
import { requireDistributionEntry } from './distribution.ts';
import { generateReviewedEntryModule } from './reviewedEntry.ts';

type Hooks = Record<string, (context: unknown) => Promise<void>>;

/**
 * Loads the module of a package of that version. `run` calls its hooks and returns what they have asked of the
 * application.
 */
async function start(id: string, version = requireDistributionEntry(id).targetManifest.version) {
  const source = Buffer.from(generateReviewedEntryModule(id, version)).toString('base64');
  // The random fragment keeps one test from getting the module of another.
  const { default: hooks }: { default: Hooks } = await import(
    /* @vite-ignore */ `data:text/javascript;base64,${source}#${Math.random()}`
  );
  const asked: unknown[][] = [];
  // Answers to any method name with a recording function, so the module finds whichever capability
  // it looks for.
  const capabilities = new Proxy(
    {},
    {
      get:
        (_, method) =>
        async (...args: unknown[]) =>
          asked.push([method, ...args]),
    },
  );
  const run = async (...names: string[]) => {
    for (const name of names) await hooks[name]!({ plugin: { id, version }, capabilities });
    // Emptying the list makes each run return only its own calls, while the module keeps its state
    // between runs.
    return asked.splice(0);
  };
  return { hooks, run };
}

test('a packed feature goes on and off with its plugin', async () => {
  const { run } = await start('builtin.rest-screen');
  const [on, off] = ['activate', 'deactivate'].map((operation) => [
    'invokeRestScreen',
    { target: 'rest-screen.runtime', operation },
  ]);
  expect(await run('register', 'activate')).toEqual([on]);
  // Four hooks give three calls. Pausing already switches the feature off, so deactivating from
  // the paused state asks for nothing; then come activate and the switch-off by dispose.
  expect(await run('pause', 'deactivate', 'activate', 'dispose')).toEqual([off, on, off]);
  await expect(run('dispose')).rejects.toThrow('Reviewed first-party plugin lifecycle mismatch');
});

test('what the others ask for', async () => {
  const { run: speak } = await start('builtin.proactive-companion');
  expect(await speak('register', 'activate')).toEqual([
    ['writeHostConfiguration', 'proactive-companion.runtime', { active: true }],
  ]);
  const { run: runAgent } = await start('agent.dsh');
  // Activating an agent asks for nothing; only pausing does.
  expect(await runAgent('register', 'activate', 'pause')).toEqual([
    ['invokeAgentRuntime', { target: 'agent.dsh', operation: 'pause' }],
  ]);
  for (const id of remoteOptionalPluginIds) await (await start(id)).run('register', 'activate', 'dispose');
});

test('a module refuses another version, and a feature that is not there leaves it where it was', async () => {
  const { hooks, run } = await start('builtin.rest-screen', '0.5.1');
  const plugin = { id: 'builtin.rest-screen', version: '0.5.1' };
  await expect(hooks.register!({ plugin: { ...plugin, version: '0.5.0' } })).rejects.toThrow('identity mismatch');
  await run('register');
  // The failed activation must leave the state at "registered". If it had moved on, the second
  // attempt below would be a lifecycle mismatch.
  await expect(hooks.activate!({ plugin, capabilities: {} })).rejects.toThrow('capability unavailable');
  expect(await run('activate')).toHaveLength(1);
  expect(() => generateReviewedEntryModule('resource.characters')).toThrow('只有冻结的一方远程插件可以生成可执行入口');
});
