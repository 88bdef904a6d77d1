import type { AgentRuntimeInstanceRecord, DshWebPetReport } from '../../shared/agentRuntime.ts';

/** What DeepSeek Harness says of itself over the loopback bridge. */
export interface DshBridgeStatus {
  installationId: string | null;
  instanceId: string | null;
  pluginVersion: string | null;
  protocolVersion: number | null;
  capabilityDigest: string | null;
  webPet: Omit<DshWebPetReport, 'checkedAt'> | null;
}

/** None while it does not say who it is. */
export function dshInstanceOf(status: DshBridgeStatus, updatedAt: string): AgentRuntimeInstanceRecord | undefined {
  const { installationId, instanceId, pluginVersion, protocolVersion, capabilityDigest } = status;
  if (!installationId || !instanceId || !pluginVersion || !protocolVersion || !capabilityDigest) return undefined;
  const who = { provider: 'deepseek', runtime: 'dsh', surface: 'dsh_web', surfaceConfidence: 'verified' } as const;
  return {
    source: { ...who, installationId, instanceId },
    connection: 'connected',
    integration: { pluginVersion, protocolVersion, capabilityDigest },
    updatedAt,
  };
}
