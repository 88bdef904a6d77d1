import { useLanguage } from '../../kit/language.tsx';
import type { Feedback } from '../feedback.tsx';
import { pluginSurfaceTexts } from './pluginSurfaceTexts.ts';
import { type PluginSurface, resolvePluginSurface, type SettingsSlotId } from './surfaces.ts';
import { usePluginCenterOverview } from './usePluginCenterOverview.ts';

export interface Surfaces {
  surfaceOf: (slotId: SettingsSlotId) => PluginSurface;
  /** Its plugin is being switched or started anew from this window. */
  isChanging: (surface: PluginSurface) => boolean;
  enableSurfacePlugin: (pluginId: string) => Promise<void>;
}

/** The parts of the window that belong to plugins. */
export function useSurfaces({ flash, setError }: Pick<Feedback, 'flash' | 'setError'>): Surfaces {
  const { language } = useLanguage();
  const { overview, loadFailed, retryingHost, changingPluginId, setPluginEnabled } = usePluginCenterOverview();
  const texts = pluginSurfaceTexts[language];
  return {
    surfaceOf: (slotId) => resolvePluginSurface(overview, loadFailed, slotId),
    isChanging: ({ definition }) => retryingHost || changingPluginId === definition.pluginId,
    async enableSurfacePlugin(pluginId) {
      setError('');
      try {
        const result = await setPluginEnabled(pluginId, true);
        const item = result.overview.items.find(({ id }) => id === pluginId);
        if (result.ok) flash(texts.enableSuccess(item?.displayName[language] ?? pluginId));
        else setError(texts.enableFailed);
      } catch {
        setError(texts.enableFailed);
      }
    },
  };
}
