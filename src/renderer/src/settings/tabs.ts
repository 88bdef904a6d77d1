/*
 * Defines the settings tabs with their groups and icons, and decides which one to show when the
 * chosen tab is not visible. The id and group types are derived from the lists, so a new entry
 * extends them without a second edit.
 */
import type { CharacterReactionId } from '../../../shared/characterResources/catalog.ts';
import type { UiIconName } from '../kit/UiIcon.tsx';

/**
 * `as const` keeps the literal strings, from which the union type below is made.
 */
export const settingsTabGroups = ['everyday', 'advanced', 'support'] as const;
export type SettingsTabGroup = (typeof settingsTabGroups)[number];

interface TabDescription {
  id: string;
  group: SettingsTabGroup;
  icon: UiIconName;
  /** The pet's pose in the page's header. */
  pose?: CharacterReactionId;
}

/** In sidebar order. */
export const settingsTabs = [
  { id: 'pet', group: 'everyday', icon: 'pet' },
  { id: 'preferences', group: 'everyday', icon: 'settings', pose: 'start-work' },
  { id: 'routines', group: 'everyday', icon: 'clock' },
  { id: 'reminders', group: 'everyday', icon: 'timer' },
  { id: 'models', group: 'advanced', icon: 'sparkle', pose: 'are-you-there' },
  { id: 'agents', group: 'advanced', icon: 'shield' },
  { id: 'history', group: 'advanced', icon: 'history', pose: 'please-wait' },
  { id: 'experiments', group: 'advanced', icon: 'shield' },
  { id: 'support', group: 'support', icon: 'heart', pose: 'received' },
] as const satisfies readonly TabDescription[];

export type SettingsTabId = (typeof settingsTabs)[number]['id'];
/**
 * Widens the literal entries to one shape, so `pose` can be read on a tab that has none, while
 * `id` stays limited to known ids.
 */
export type SettingsTab = TabDescription & { id: SettingsTabId };

/** When the current tab has disappeared with its plugin: the plugin center, where it can be brought back. */
export function effectiveTab(current: SettingsTabId, visible: readonly SettingsTab[]): SettingsTab {
  const find = (id: SettingsTabId) => visible.find((tab) => tab.id === id);
  // The last resort comes from the full list, so a tab is returned even if `visible` is empty. Its
  // first entry is 'pet'; reordering the list changes this fallback.
  return find(current) ?? find('agents') ?? settingsTabs[0];
}
