/*
 * Checks that only the newest attachment can empty a slot, and how the error for an absent plugin
 * looks.
 */
import { expect, test } from 'vitest';
import { PluginUnavailableError, ProviderSlot } from './providerSlot.ts';

test('a late end of an older attachment leaves the newer one', () => {
  const changes: boolean[] = [];
  const slot = new ProviderSlot<string>((isAttached) => changes.push(isAttached));
  const endFirst = slot.attach('first');
  const endSecond = slot.attach('second');
  endFirst();
  expect(slot.provider).toBe('second');
  endSecond();
  endSecond();
  expect(slot.provider).toBeUndefined();
  // Two attachments give two `true`. Only the first `endSecond` gives `false`; `endFirst` and the
  // repeated call change nothing.
  expect(changes).toEqual([true, true, false]);
});

test('callers can tell a plugin that is off from a real failure', () => {
  const error = new PluginUnavailableError('AgentCodexPluginUnavailableError', 'agent.codex');
  expect(error).toMatchObject({
    name: 'AgentCodexPluginUnavailableError',
    message: 'agent.codex Plugin Host runtime unavailable',
    runtimeCode: 'DEPENDENCY_UNAVAILABLE',
  });
});
