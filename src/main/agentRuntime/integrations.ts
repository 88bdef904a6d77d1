import { createHash } from 'node:crypto';
import type { AgentRuntimeEventIntegration } from '../../shared/agentRuntime.ts';
import type { AgentRuntimeId } from '../../shared/values.ts';

/** Digest that identifies what an integration can do. Change the name whenever that changes. */
const capabilities = (name: string) => createHash('sha256').update(`vantrel-pal/${name}`).digest('hex');

/** Integration that this version of the pet installs in each agent. Events of the agent report the one that it runs. */
export const integrations: Readonly<Record<AgentRuntimeId, AgentRuntimeEventIntegration>> = {
  codex: { pluginVersion: '0.4.0', protocolVersion: 3, capabilityDigest: capabilities('codex/lifecycle/1') },
  dsh: { pluginVersion: '0.11.0', protocolVersion: 5, capabilityDigest: capabilities('dsh/lifecycle-and-pet/2') },
  qwenwork: { pluginVersion: '0.2.1', protocolVersion: 3, capabilityDigest: capabilities('qwenwork/lifecycle/3') },
  workbuddy: { pluginVersion: '0.2.1', protocolVersion: 3, capabilityDigest: capabilities('workbuddy/lifecycle/3') },
};
