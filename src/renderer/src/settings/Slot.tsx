/*
 * Looks up the plugin surface for a slot id and hands it, with the children, to a gate. It adds
 * two ways to deal with a plugin that does not run: enabling it in place or opening its entry in
 * the plugin center.
 */
import type { ReactNode } from 'react';
import { PluginSurfaceGate } from './plugins/PluginSurfaceGate.tsx';
import { pluginSurfaceTexts } from './plugins/pluginSurfaceTexts.ts';
import type { SettingsSlotId } from './plugins/surfaces.ts';
import { useSurfaces } from './plugins/useSurfaces.ts';
import { currentTab, feedback, plugins, useTexts } from './shell.ts';

interface SlotProps {
  id: SettingsSlotId;
  /** The heading that is shown while the plugin does not run. */
  title: string;
  children: ReactNode;
}

/** Shows its children while their plugin runs, and otherwise the plugin's state. */
export function Slot({ id, title, children }: SlotProps) {
  const { language } = useTexts();
  const { isChanging, ...surface } = useSurfaces()(id);
  const texts = pluginSurfaceTexts[language];

  const enable = (pluginId: string) =>
    feedback.attempt(texts.enableFailed, async () => {
      const { ok, overview } = await plugins.change(pluginId, 'enable');
      // A refusal arrives as a normal answer, so it is thrown to end the attempt before a success
      // text is returned.
      if (!ok) throw new Error('The plugin is still off');
      // The name comes from the overview after the change; if the plugin is not listed there, its
      // id stands in.
      const item = overview.items.find((known) => known.id === pluginId);
      return texts.enableSuccess(item?.displayName[language] ?? pluginId);
    });

  return (
    <PluginSurfaceGate
      surface={surface}
      language={language}
      title={title}
      changing={isChanging}
      onEnable={enable}
      onOpenPluginCenter={() => currentTab.showPlugin(surface.definition.pluginId)}
    >
      {children}
    </PluginSurfaceGate>
  );
}
