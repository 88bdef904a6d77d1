/*
 * Defines the runtime events and checks them when they are read. The schemas are built up from
 * shared pieces: common fields, then source and session, then one strict object per version. The
 * union at the end accepts all three versions and returns the form of version 3, so code behind it
 * handles a single shape. Strict objects reject unknown keys, which keeps prompts and other
 * content out.
 */
import { z } from 'zod';
import {
  type AgentActivity,
  type AgentProvider,
  type AgentRuntimeEventIntegration,
  type AgentRuntimeEventSource,
  type AgentSurface,
  agentActivities,
  agentProviders,
  agentSurfaces,
  surfaceConfidences,
} from '../../shared/agentRuntime.ts';
import { sha256Digest } from '../../shared/schemas.ts';
import { type AgentRuntimeId, agentRuntimeIds } from '../../shared/values.ts';
import { deriveOpaqueId, isOpaqueId } from './opaqueIds.ts';

/** Events carry ids and states, never what the agent works on. */
export const agentRuntimeEventTypes = [
  'runtime.connected',
  'runtime.disconnected',
  'turn.started',
  'turn.ready',
  'turn.ended',
  'approval.requested',
  'approval.resolved',
  'runtime.blocked',
] as const;
export type AgentRuntimeEventType = (typeof agentRuntimeEventTypes)[number];

/**
 * The Record type demands an entry for each event type, so a new type does not compile until its
 * activity is decided.
 */
const activities: Readonly<Record<AgentRuntimeEventType, AgentActivity | null>> = {
  'runtime.connected': null,
  'runtime.disconnected': null,
  'turn.started': 'running',
  'turn.ready': 'ready',
  'turn.ended': 'idle',
  'approval.requested': 'needs_input',
  'approval.resolved': 'running',
  'runtime.blocked': 'blocked',
};

/** Null for an event that only says whether the agent runs. */
export const activityForEvent = (type: AgentRuntimeEventType): AgentActivity | null => activities[type];

/** The most urgent one: `agentActivities` is in order of urgency. */
export function highestActivity(those: Iterable<AgentActivity>): AgentActivity {
  const present = new Set(those);
  // Walks the ordered list, not the input, so the order and duplicates of `those` do not matter.
  // Nothing given means 'idle'.
  return agentActivities.find((activity) => present.has(activity)) ?? 'idle';
}

/**
 * Uses the same test as `legacySessionId`, so an id kept there also passes here.
 */
const opaqueId = z.string().refine(isOpaqueId);
// `datetime` alone would accept times without seconds.
export const timestamp = z.iso.datetime().regex(/T\d\d:\d\d:\d\d/);

/** Provider of each runtime, and the surface to assume for events that name none. */
const providers: Readonly<Record<AgentRuntimeId, { provider: AgentProvider; surface: AgentSurface }>> = {
  codex: { provider: 'openai', surface: 'codex_unknown' },
  dsh: { provider: 'deepseek', surface: 'dsh_unknown' },
  qwenwork: { provider: 'alibaba', surface: 'qwenwork_desktop' },
  workbuddy: { provider: 'tencent', surface: 'workbuddy_desktop' },
};

/**
 * The enums check each field alone, the refinement checks that they belong together. Runtime
 * 'codex' with surface 'dsh_web' fails, as the surface must start with 'codex_'.
 */
export const eventSource = z
  .strictObject({
    provider: z.enum(agentProviders),
    runtime: z.enum(agentRuntimeIds),
    surface: z.enum(agentSurfaces),
    surfaceConfidence: z.enum(surfaceConfidences),
    installationId: opaqueId,
    instanceId: opaqueId,
  })
  .refine(
    ({ provider, runtime, surface }) => provider === providers[runtime].provider && surface.startsWith(`${runtime}_`),
    { message: 'provider, runtime and surface must describe the same source' },
  );

/**
 * Nullable is not optional: `turnId` and `parentSessionId` must be present, even if null.
 */
export const eventSession = z.strictObject({
  sessionId: opaqueId,
  turnId: opaqueId.nullable(),
  parentSessionId: opaqueId.nullable(),
});

export const eventIntegration = z.strictObject({
  pluginVersion: z.string().min(1).max(80),
  protocolVersion: z.int().min(1).max(100),
  capabilityDigest: sha256Digest,
});

/**
 * Common to all versions. `eventId` allows no slash, which matters because the reporter names
 * files after it. The reporter's ids, with a 32-digit session and a UUID, stay far below 160
 * characters.
 */
const happening = {
  eventId: z.string().regex(/^[\w.:-]{1,160}$/),
  sequence: z.int().min(0),
  occurredAt: timestamp,
  type: z.enum(agentRuntimeEventTypes),
};
const withSource = { ...happening, semanticKey: opaqueId, source: eventSource, session: eventSession };

/**
 * The literal version numbers exclude each other, so at most one member of the union matches a
 * record.
 */
const version3 = z.strictObject({ ...withSource, schemaVersion: z.literal(3), integration: eventIntegration });
const version2 = z.strictObject({ ...withSource, schemaVersion: z.literal(2) });
/**
 * Has no semantic key, so the union derives one from runtime, session, sequence and type.
 * `eventId` is left out of it: two records of the same happening get the same key although their
 * event ids differ.
 */
const version1 = z.strictObject({
  ...happening,
  schemaVersion: z.literal(1),
  runtime: z.enum(agentRuntimeIds),
  sessionId: z.string().regex(/^[0-9a-f]{1,128}$/),
});

/**
 * Wider than the output of version 3, because lifted events have no integration to name.
 */
export type AgentRuntimeEvent = Omit<z.output<typeof version3>, 'integration'> & {
  integration: AgentRuntimeEventIntegration | null;
};

/**
 * Keeps an id that is already opaque. Others are hashed together with the runtime, so 'abc' from
 * two runtimes does not become one session.
 */
export const legacySessionId = (runtime: AgentRuntimeId, id: string): string =>
  isOpaqueId(id) ? id : deriveOpaqueId(runtime, id);

/** Source for events of version 1, which name none. */
export const legacyEventSource = (runtime: AgentRuntimeId): AgentRuntimeEventSource => ({
  ...providers[runtime],
  runtime,
  surfaceConfidence: 'unknown',
  installationId: deriveOpaqueId('legacy-installation', runtime),
  instanceId: deriveOpaqueId('legacy-instance', runtime),
});

/** Parses an event of this or an earlier version into the current form. */
export const AgentRuntimeEventSchema: z.ZodType<AgentRuntimeEvent> = z.union([
  version3,
  version2.transform((event) => ({ ...event, schemaVersion: 3 as const, integration: null })),
  version1.transform(({ runtime, sessionId, ...event }) => ({
    ...event,
    schemaVersion: 3 as const,
    semanticKey: deriveOpaqueId('legacy-event', runtime, sessionId, String(event.sequence), event.type),
    source: legacyEventSource(runtime),
    integration: null,
    session: { sessionId: legacySessionId(runtime, sessionId), turnId: null, parentSessionId: null },
  })),
]);
