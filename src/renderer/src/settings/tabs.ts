import type { UiIconName } from '../kit/UiIcon.tsx';

export const settingsTabGroups = ['everyday', 'advanced', 'support'] as const;
export type SettingsTabGroup = (typeof settingsTabGroups)[number];

/** In the order in which they stand in the sidebar. */
export const settingsTabs = [
  { id: 'pet', group: 'everyday', icon: 'pet' },
  { id: 'preferences', group: 'everyday', icon: 'settings' },
  { id: 'routines', group: 'everyday', icon: 'clock' },
  { id: 'reminders', group: 'everyday', icon: 'timer' },
  { id: 'models', group: 'advanced', icon: 'sparkle' },
  { id: 'agents', group: 'advanced', icon: 'shield' },
  { id: 'history', group: 'advanced', icon: 'history' },
  { id: 'experiments', group: 'advanced', icon: 'shield' },
  { id: 'support', group: 'support', icon: 'heart' },
] as const satisfies readonly { id: string; group: SettingsTabGroup; icon: UiIconName }[];

export type SettingsTab = (typeof settingsTabs)[number];
export type SettingsTabId = SettingsTab['id'];

/** A page that goes away while it is shown gives way to the plugin center, where it can be brought back. */
export function effectiveTab(current: SettingsTabId, visible: readonly SettingsTab[]): SettingsTab {
  const find = (id: SettingsTabId) => visible.find((tab) => tab.id === id);
  return find(current) ?? find('agents') ?? settingsTabs[0];
}

/** Where a key leads in the list of tabs, which has no ends; nowhere for any other key. */
export function tabForKey(
  key: string,
  current: SettingsTabId,
  visible: readonly SettingsTab[],
): SettingsTab | undefined {
  const index = visible.findIndex(({ id }) => id === current);
  const steps: Readonly<Record<string, number>> = { Home: 0, End: -1, ArrowDown: index + 1, ArrowUp: index - 1 };
  const step = steps[key];
  return step === undefined ? undefined : visible.at(step % visible.length);
}
