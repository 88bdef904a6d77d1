import type { AgentSurface, SurfaceConfidence } from '../../../../shared/agentRuntime.ts';
import type { AgentNoticeStatus } from '../../../../shared/i18n/pet.ts';
import type { AgentRuntimeId } from '../../../../shared/values.ts';

/** One agent, and where it has news. */
export interface AgentStatusSource {
  id: string;
  runtime: AgentRuntimeId;
  surface: AgentSurface;
  confidence: SurfaceConfidence;
  label: string;
  sessionLabel: string | null;
}

/** Where the news in a bubble comes from. */
export interface AgentStatusPresentation {
  tone: AgentNoticeStatus | 'action';
  sources: readonly AgentStatusSource[];
  statusLabel: string;
  /** For more than one source. */
  groupLabel: string | null;
}
