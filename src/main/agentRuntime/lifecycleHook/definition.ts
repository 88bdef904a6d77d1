import type { AgentProvider, AgentRuntimeEventIntegration, AgentSurface } from '../../../shared/agentRuntime.ts';
import type { AgentRuntimeId } from '../../../shared/values.ts';

/** All that differs between the hook programs of the agents. It stands at the head of each. */
export interface HookDefinition {
  runtime: AgentRuntimeId;
  provider: AgentProvider;
  /** None for Codex, which runs in several places: the program finds out in which. */
  surface: AgentSurface | null;
  integration: AgentRuntimeEventIntegration;
}
