/*
 * Turns a bridge status into the record of a connected instance, with the time that the caller
 * gives.
 */
import type { AgentRuntimeInstanceRecord } from '../../shared/agentRuntime.ts';
import type { DshBridgeStatus } from '../../shared/dshBridge.ts';

/** None while it does not say who it is. */
export function dshInstanceOf(status: DshBridgeStatus, updatedAt: string): AgentRuntimeInstanceRecord | undefined {
  const { installationId, instanceId, pluginVersion, protocolVersion, capabilityDigest } = status;
  // Tests for falsy values, so an empty text or a protocol version of 0 counts as missing too.
  if (!installationId || !instanceId || !pluginVersion || !protocolVersion || !capabilityDigest) return undefined;
  const who = { provider: 'deepseek', runtime: 'dsh', surface: 'dsh_web', surfaceConfidence: 'verified' } as const;
  return {
    source: { ...who, installationId, instanceId },
    connection: 'connected',
    integration: { pluginVersion, protocolVersion, capabilityDigest },
    updatedAt,
  };
}
