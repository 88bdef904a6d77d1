/*
 * Ties places in the settings to plugins and decides what state each place is in. The slot
 * definitions say which plugin owns a place and on which tab it sits. resolvePluginSurface finds
 * the definition, looks up its plugin in the overview and reduces everything known to one state.
 * The result carries the definition and the plugin along, so callers need no second lookup.
 */
import type {
  PluginCenterItem,
  PluginCenterOverview,
  PluginContribution,
  PluginLifecycleState,
} from '../../../../shared/plugins.ts';
import type { SettingsTabId } from '../tabs.ts';

/** A page or section of the settings that belongs to a plugin. */
export interface SettingsSlotDefinition {
  id: string;
  /**
   * Must equal the id of an item in the overview, or the place stays 'unavailable'.
   */
  pluginId: string;
  /** The plugin must declare this contribution. */
  slot: PluginContribution;
  placement: SettingsTabId;
  /**
   * A tab should have one 'page' at most, because pageSlotOf returns the first it finds.
   */
  presentation: 'page' | 'section';
}

const slot = 'settings.section';

/**
 * `as const` keeps the ids exact, so that SettingsSlotId can be derived from them; `satisfies`
 * still checks each entry.
 */
export const settingsSlotDefinitions = [
  {
    id: 'settings.desktop-archive',
    pluginId: 'builtin.desktop-archive',
    slot,
    placement: 'preferences',
    presentation: 'section',
  },
  {
    id: 'settings.rest-screen',
    pluginId: 'builtin.rest-screen',
    slot,
    placement: 'preferences',
    presentation: 'section',
  },
  {
    id: 'settings.personal-reminders',
    pluginId: 'builtin.personal-reminders',
    slot,
    placement: 'reminders',
    presentation: 'page',
  },
  {
    id: 'settings.interaction-packs',
    pluginId: 'builtin.interaction-packs',
    slot,
    placement: 'pet',
    presentation: 'section',
  },
  {
    id: 'settings.proactive-companion',
    pluginId: 'builtin.proactive-companion',
    slot,
    placement: 'routines',
    presentation: 'page',
  },
  {
    id: 'settings.conversation-center',
    pluginId: 'builtin.conversation-center',
    slot,
    placement: 'history',
    presentation: 'section',
  },
  {
    id: 'settings.wechat-experiment',
    pluginId: 'integration.wechat-experiment',
    slot,
    placement: 'experiments',
    presentation: 'page',
  },
] as const satisfies readonly SettingsSlotDefinition[];

export type SettingsSlotId = (typeof settingsSlotDefinitions)[number]['id'];

/**
 * Accepts plain strings, so an unknown id shows up only at run time, as an error.
 */
export function settingsSlotDefinition(id: string): SettingsSlotDefinition {
  const definition = settingsSlotDefinitions.find((known) => known.id === id);
  if (!definition) throw new Error(`未知的设置插件插槽：${id}`);
  return definition;
}

/** The slot that takes up a whole tab. */
export const pageSlotOf = (tab: SettingsTabId) =>
  settingsSlotDefinitions.find(({ placement, presentation }) => presentation === 'page' && placement === tab);

/**
 * 'loading', 'unavailable', 'missing' and 'disabled' are decided in resolvePluginSurface; the
 * lifecycle table cannot yield them.
 */
export type PluginSurfaceState =
  'loading' | 'unavailable' | 'missing' | 'active' | 'disabled' | 'changing' | 'failed' | 'incompatible' | 'inactive';

export interface PluginSurface {
  definition: SettingsSlotDefinition;
  state: PluginSurfaceState;
  lifecycleState: PluginLifecycleState | null;
  /**
   * Null as long as no overview is known, while the plugin system is off, and when the overview
   * does not list the plugin.
   */
  item: PluginCenterItem | null;
}

const surfaceStates: Readonly<Record<PluginLifecycleState, PluginSurfaceState>> = {
  active: 'active',
  activating: 'changing',
  pausing: 'changing',
  deactivating: 'changing',
  failed: 'failed',
  // A plugin that is enabled and yet disabled: the host does that only in safe mode.
  disabled: 'failed',
  incompatible: 'incompatible',
  registered: 'inactive',
  inactive: 'inactive',
  paused: 'inactive',
};

export const surfaceStateFromLifecycle = (state: PluginLifecycleState): PluginSurfaceState => surfaceStates[state];

/**
 * The first check that applies wins, so their order is part of the result. Throws for an unknown
 * slot id.
 */
export function resolvePluginSurface(
  overview: PluginCenterOverview | null,
  loadFailed: boolean,
  slotId: string,
): PluginSurface {
  const definition = settingsSlotDefinition(slotId);
  const surface = (state: PluginSurfaceState, item: PluginCenterItem | null = null): PluginSurface => ({
    definition,
    state,
    lifecycleState: item?.lifecycleState ?? null,
    item,
  });
  // loadFailed counts only without an overview. After a failed reload, the last known overview
  // still decides.
  if (!overview) return surface(loadFailed ? 'unavailable' : 'loading');
  // With the plugin system off, every feature works by itself.
  if (!overview.enabled) return surface('active');
  const item = overview.items.find(({ id }) => id === definition.pluginId);
  // An unlisted plugin ends here too: `item` is then undefined, and the default parameter turns it
  // into null.
  if (!item?.contributions.includes(definition.slot)) return surface('unavailable', item);
  // Must come before the version check, since damaged files can also leave installedVersion null
  // and would pass for missing.
  if (item.installation?.state === 'damaged') return surface('failed', item);
  // Compares with null on purpose: a plugin without an installation gives undefined and goes on to
  // the next check.
  if (item.installation?.installedVersion === null) return surface('missing', item);
  // The user's switch comes first: a plugin that is off and 'failed' shows as 'disabled'.
  return surface(item.userEnabled ? surfaceStateFromLifecycle(item.lifecycleState) : 'disabled', item);
}
