import type { AgentProvider, AgentRuntimeEventIntegration, AgentSurface } from '../../../shared/agentRuntime.ts';
import type { AgentRuntimeId } from '../../../shared/values.ts';

/** What differs between the hook programs of the agents. Each file begins with it. */
export interface HookDefinition {
  runtime: AgentRuntimeId;
  provider: AgentProvider;
  /** Null for Codex, which has several: the hook program finds out in which it runs. */
  surface: AgentSurface | null;
  integration: AgentRuntimeEventIntegration;
}
