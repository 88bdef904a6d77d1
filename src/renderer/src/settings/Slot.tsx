import type { ReactNode } from 'react';
import { PluginSurfaceGate } from './plugins/PluginSurfaceGate.tsx';
import type { SettingsSlotId } from './plugins/surfaces.ts';
import { useShell, useTexts } from './shell.ts';

interface SlotProps {
  id: SettingsSlotId;
  /** The heading of what stands in it. */
  title: string;
  children: ReactNode;
}

/** Settings that are there only while their plugin runs. */
export function Slot({ id, title, children }: SlotProps) {
  const { language } = useTexts();
  const { surfaceOf, isChanging, enableSurfacePlugin, selectTab } = useShell();
  const surface = surfaceOf(id);
  return (
    <PluginSurfaceGate
      surface={surface}
      language={language}
      title={title}
      changing={isChanging(surface)}
      onEnable={enableSurfacePlugin}
      onOpenPluginCenter={() => selectTab('agents')}
    >
      {children}
    </PluginSurfaceGate>
  );
}
