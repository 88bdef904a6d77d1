import { deriveOpaqueId } from './opaqueIds.ts';

/** A valid event for tests. Fields that are not given are derived from its sequence number. */
export function sampleEvent(sequence: number, changes: Record<string, unknown> = {}) {
  const { session = 's', runtime = 'codex', type = 'turn.started', ...fields } = changes as Record<string, string>;
  const [provider, surface] = runtime === 'dsh' ? ['deepseek', 'dsh_web'] : ['openai', 'codex_cli'];
  return {
    schemaVersion: 3,
    eventId: `${runtime}:${session}:${sequence}`,
    semanticKey: deriveOpaqueId(runtime, session, String(sequence)),
    source: {
      provider,
      runtime,
      surface,
      surfaceConfidence: 'verified',
      installationId: deriveOpaqueId('installation'),
      instanceId: deriveOpaqueId('instance'),
    },
    session: { sessionId: deriveOpaqueId(session), turnId: null, parentSessionId: null },
    integration: { pluginVersion: '0.4.0', protocolVersion: 3, capabilityDigest: 'a'.repeat(64) },
    sequence,
    occurredAt: new Date(sequence * 1000).toISOString(),
    type,
    ...fields,
  };
}
