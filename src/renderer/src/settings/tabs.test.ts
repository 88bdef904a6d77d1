import { expect, test } from 'vitest';
import { effectiveTab, type SettingsTabId, settingsTabs, tabForKey } from './tabs.ts';

const without = (...gone: SettingsTabId[]) => settingsTabs.filter(({ id }) => !gone.includes(id));

test('the arrow keys walk round the tabs that are there', () => {
  const tabs = without('routines');
  const steps: [key: string, from: SettingsTabId, to: SettingsTabId | undefined][] = [
    ['ArrowDown', 'preferences', 'reminders'],
    ['ArrowDown', 'support', 'pet'],
    ['ArrowUp', 'reminders', 'preferences'],
    ['ArrowUp', 'pet', 'support'],
    ['Home', 'models', 'pet'],
    ['End', 'models', 'support'],
    ['ArrowRight', 'models', undefined],
  ];
  expect(steps.map(([key, from]) => [key, from, tabForKey(key, from, tabs)?.id])).toEqual(steps);
});

test('a tab that goes away gives way to the plugin center', () => {
  expect(effectiveTab('reminders', settingsTabs).id).toBe('reminders');
  expect(effectiveTab('reminders', without('reminders')).id).toBe('agents');
  expect(effectiveTab('reminders', without('reminders', 'agents')).id).toBe('pet');
});
