import { usePart } from '../../kit/live.ts';
import { plugins } from '../shell.ts';
import { type PluginSurface, resolvePluginSurface, type SettingsSlotId } from './surfaces.ts';

export interface ShownSurface extends PluginSurface {
  /** This window is switching or restarting the plugin. */
  isChanging: boolean;
}

/** Looks up the state of a settings slot. */
export function useSurfaces(): (slotId: SettingsSlotId) => ShownSurface {
  const { overview, loadFailed, retryingHost, changingPluginId } = usePart(plugins, (state) => state);
  return (slotId) => {
    const surface = resolvePluginSurface(overview, loadFailed, slotId);
    return { ...surface, isChanging: retryingHost || changingPluginId === surface.definition.pluginId };
  };
}
