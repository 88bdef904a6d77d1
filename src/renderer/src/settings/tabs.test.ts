/*
 * Checks the order of fallbacks in `effectiveTab`: the current tab, then 'agents', then 'pet'.
 */
import { expect, test } from 'vitest';
import { effectiveTab, type SettingsTabId, settingsTabs } from './tabs.ts';

/**
 * Filters the real list, so the remaining tabs keep their order.
 */
const without = (...gone: SettingsTabId[]) => settingsTabs.filter(({ id }) => !gone.includes(id));

test('a tab that goes away gives way to the plugin center', () => {
  expect(effectiveTab('reminders', settingsTabs).id).toBe('reminders');
  expect(effectiveTab('reminders', without('reminders')).id).toBe('agents');
  expect(effectiveTab('reminders', without('reminders', 'agents')).id).toBe('pet');
});
