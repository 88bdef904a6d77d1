import { usePart } from '../../kit/live.ts';
import { plugins } from '../shell.ts';
import { type PluginSurface, resolvePluginSurface, type SettingsSlotId } from './surfaces.ts';

export interface ShownSurface extends PluginSurface {
  /** Its plugin is being switched or started anew from this window. */
  isChanging: boolean;
}

/** The parts of the window that belong to plugins. */
export function useSurfaces(): (slotId: SettingsSlotId) => ShownSurface {
  const { overview, loadFailed, retryingHost, changingPluginId } = usePart(plugins, (state) => state);
  return (slotId) => {
    const surface = resolvePluginSurface(overview, loadFailed, slotId);
    return { ...surface, isChanging: retryingHost || changingPluginId === surface.definition.pluginId };
  };
}
