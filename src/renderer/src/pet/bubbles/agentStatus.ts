import type { AgentSurface, SurfaceConfidence } from '../../../../shared/agentRuntime.ts';
import type { AgentNoticeStatus } from '../../../../shared/i18n/pet.ts';
import type { AgentRuntimeId } from '../../../../shared/values.ts';

/** One agent, with the surface and the session that its news comes from. */
export interface AgentStatusSource {
  id: string;
  runtime: AgentRuntimeId;
  surface: AgentSurface;
  confidence: SurfaceConfidence;
  label: string;
  sessionLabel: string | null;
}

/** What `AgentStatusPanel` shows. */
export interface AgentStatusPresentation {
  tone: AgentNoticeStatus | 'action';
  sources: readonly AgentStatusSource[];
  statusLabel: string;
  /** Only for several sources. */
  groupLabel: string | null;
}
