/*
 * Runs the planner on the built-in distribution list, first with nothing switched off, then with a
 * mix, then with input that must be refused.
 */
import { expect, test } from 'vitest';
import { planPluginMigration } from './migrationPlan.ts';

const plan = (disabledPluginIds: string[], installedPluginIds: string[] = []) =>
  planPluginMigration({ disabledPluginIds, installedPluginIds });

test('all that travels is fetched, but not what is switched off or needs that', () => {
  const { steps, networkRequired } = plan([]);
  expect(steps.filter(({ action }) => action === 'download-required')).toHaveLength(21);
  expect(networkRequired).toBe(true);

  const off = ['integration.agent-runtime', 'agent.dsh', 'builtin.personal-reminders'];
  const partial = plan(off, ['agent.codex', 'agent.dsh', 'application.wps']);
  const stepOf = (id: string) => partial.steps.find(({ pluginId }) => pluginId === id);
  // Installed already, yet blocked: a dependency that is held back outweighs the copy at hand.
  expect(stepOf('agent.codex')).toEqual({
    pluginId: 'agent.codex',
    action: 'blocked-dependency',
    alreadyInstalled: true,
    blockedBy: ['integration.agent-runtime'],
  });
  // Being switched off wins over being installed.
  expect(stepOf('agent.dsh')).toMatchObject({ action: 'preserve-disabled', alreadyInstalled: true });
  expect(stepOf('application.wps')).toMatchObject({ action: 'retain-installed' });
  expect(stepOf('builtin.conversation-center')).toMatchObject({ action: 'download-required' });
});

test('a state that cannot be is refused', () => {
  // The three fail for different reasons: a plugin bound to the application, an id given twice,
  // and an id without an entry, which `requireDistributionEntry` refuses with its own message.
  expect(() => plan(['system.pet-shell'])).toThrow('插件 disabled 状态不合法');
  expect(() => plan([], ['agent.dsh', 'agent.dsh'])).toThrow('插件 installed 状态不合法');
  expect(() => plan(['feature.garden'])).toThrow('没有受信的第一方插件分发条目');
});
