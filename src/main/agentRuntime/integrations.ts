import { createHash } from 'node:crypto';
import type { AgentRuntimeEventIntegration } from '../../shared/agentRuntime.ts';
import type { AgentRuntimeId } from '../../shared/values.ts';

/** Names what an integration can do. A build that can do something else gets another name here. */
const capabilities = (name: string) => createHash('sha256').update(`vantrel-pal/${name}`).digest('hex');

/** What this version of the pet installs into each agent, and what the agent reports when it runs it. */
export const integrations: Readonly<Record<AgentRuntimeId, AgentRuntimeEventIntegration>> = {
  codex: { pluginVersion: '0.4.0', protocolVersion: 3, capabilityDigest: capabilities('codex/lifecycle/1') },
  dsh: { pluginVersion: '0.11.0', protocolVersion: 5, capabilityDigest: capabilities('dsh/lifecycle-and-pet/2') },
  qwenwork: { pluginVersion: '0.2.1', protocolVersion: 3, capabilityDigest: capabilities('qwenwork/lifecycle/3') },
  workbuddy: { pluginVersion: '0.2.1', protocolVersion: 3, capabilityDigest: capabilities('workbuddy/lifecycle/3') },
};
