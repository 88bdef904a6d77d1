import type { ReactElement } from 'react';
import { applicationRuntimeIds } from '../../../../shared/applicationRuntime.ts';
import { agentRuntimeIds } from '../../../../shared/values.ts';
import { AgentRuntimePanel } from '../agents/AgentRuntimePanel.tsx';
import { ApplicationPanels } from '../applications/ApplicationPanels.tsx';
import { NativePetPanel } from '../nativePets/NativePetPanel.tsx';
import type { PluginCenterMode } from './accessCenter.ts';

interface HostedPanel {
  /** The link target for plugins that have no panel of their own. */
  targetId: string;
  /** A sentence above the panel. */
  note?: 'agentReality' | 'nativeReality';
  /** Returns false while none of its plugins runs. */
  show(isUsable: (pluginId: string) => boolean): ReactElement | false;
}

/** The panels above the plugin cards of a tab. */
export const hostedPanels: Readonly<Partial<Record<PluginCenterMode, HostedPanel>>> = {
  agent: {
    targetId: 'integration.agent-runtime',
    note: 'agentReality',
    show(isUsable) {
      const runtimeIds = agentRuntimeIds.filter((id) => isUsable(`agent.${id}`));
      return runtimeIds.length > 0 && <AgentRuntimePanel runtimeIds={runtimeIds} />;
    },
  },
  applications: {
    targetId: 'applications',
    show(isUsable) {
      const applications = applicationRuntimeIds.filter((id) => isUsable(`application.${id}`));
      return applications.length > 0 && <ApplicationPanels applications={applications} />;
    },
  },
  native: {
    targetId: 'integration.native-pet',
    note: 'nativeReality',
    show: (isUsable) => isUsable('native-pet.codex-surfaces') && <NativePetPanel />,
  },
};
