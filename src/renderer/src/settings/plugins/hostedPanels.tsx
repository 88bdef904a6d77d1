import type { ReactElement } from 'react';
import { applicationRuntimeIds } from '../../../../shared/applicationRuntime.ts';
import { agentRuntimeIds } from '../../../../shared/values.ts';
import { AgentRuntimePanel } from '../agents/AgentRuntimePanel.tsx';
import { ApplicationPanels } from '../applications/ApplicationPanels.tsx';
import { NativePetPanel } from '../nativePets/NativePetPanel.tsx';
import type { PluginCenterMode } from './accessCenter.ts';

interface HostedPanel {
  /** Where a card leads that has no panel of its own. */
  targetId: string;
  /** What it goes on to show. */
  note?: 'agentReality' | 'nativeReality';
  /** Nothing while none of its plugins can be used. */
  show(isUsable: (pluginId: string) => boolean): ReactElement | false;
}

/** What is managed above the cards of a tab. */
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
