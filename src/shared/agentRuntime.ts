/** The user's coding agents: their states and events, never the content of their work. */

import type { OverviewActionResult } from './overviewAction.ts';
import type { AgentRuntimeId, AgentSourceId, PetAction } from './values.ts';

/**
 * The type below is derived from this list, so a new code is added in one place and is known at
 * run time as well as to the type checker. Without "as const" the type would be plain string. The
 * other lists in this file work the same way.
 */
export const agentRuntimeErrorCodes = [
  'COMMAND_NOT_FOUND',
  'AUTH_REQUIRED',
  'START_FAILED',
  'PROTOCOL_ERROR',
  'DEPENDENCY_UNAVAILABLE',
  'UNSUPPORTED_VERSION',
  'RUNTIME_ALREADY_RUNNING',
  'PORT_IN_USE',
  'UPDATE_FAILED',
  'SELF_TEST_FAILED',
  'OPEN_FAILED',
  'INVALID_WORKSPACE',
  'NEWER_PLUGIN_VERSION',
  'NOT_CONNECTED',
] as const;
export type AgentRuntimeErrorCode = (typeof agentRuntimeErrorCodes)[number];

/** Most urgent first. */
export const agentActivities = ['needs_input', 'blocked', 'ready', 'running', 'idle'] as const;
/**
 * A union carries no order, so the compiler does not notice when the list above is rearranged.
 */
export type AgentActivity = (typeof agentActivities)[number];

export const agentProviders = ['openai', 'deepseek', 'alibaba', 'tencent'] as const;
export type AgentProvider = (typeof agentProviders)[number];

export const agentSurfaces = [
  'codex_app',
  'codex_cli',
  'codex_unknown',
  'dsh_web',
  'dsh_headless',
  'dsh_unknown',
  'qwenwork_desktop',
  'workbuddy_desktop',
] as const;
export type AgentSurface = (typeof agentSurfaces)[number];

/**
 * Tells how far the surface named beside it can be relied on; it is a separate value, so a surface
 * should be read together with it.
 */
export const surfaceConfidences = ['verified', 'inferred', 'unknown'] as const;
export type SurfaceConfidence = (typeof surfaceConfidences)[number];

// ---------------------------------------------------------------------------- events

/** Ids are 32 lower-case hexadecimal digits. */
export interface AgentRuntimeEventSource {
  /**
   * Provider, runtime and surface are independent unions. The compiler accepts 'openai' together
   * with 'dsh_web', so a matching set is up to the code that fills them in.
   */
  provider: AgentProvider;
  runtime: AgentRuntimeId;
  surface: AgentSurface;
  surfaceConfidence: SurfaceConfidence;
  installationId: string;
  instanceId: string;
}

export interface AgentRuntimeEventSession {
  sessionId: string;
  /**
   * Null has to be written out when there is no turn or no parent: neither key may be left out.
   */
  turnId: string | null;
  parentSessionId: string | null;
}

export interface AgentRuntimeEventIntegration {
  pluginVersion: string;
  protocolVersion: number;
  capabilityDigest: string;
}

export interface AgentRuntimeInstanceRecord {
  source: AgentRuntimeEventSource;
  connection: 'connected' | 'disconnected';
  /**
   * May be null whatever the connection is, so being connected does not promise that the versions
   * are known.
   */
  integration: AgentRuntimeEventIntegration | null;
  updatedAt: string;
}

export interface AgentRuntimeSessionRecord {
  source: AgentRuntimeEventSource;
  session: AgentRuntimeEventSession;
  activity: AgentActivity;
  updatedAt: string;
}

/**
 * Wider than the connection of an instance record, which knows only the first two values. An
 * instance's value fits here, but not the other way round without a check.
 */
export type AgentConnectionState =
  'connected' | 'disconnected' | 'connecting' | 'error' | 'incompatible' | 'not_installed';

export interface AgentRuntimeStatus {
  runtime: AgentRuntimeId;
  enabled: boolean;
  connection: AgentConnectionState;
  /**
   * Never null, not even for a runtime that is disabled or not connected, so it says little unless
   * enabled and connection are read with it.
   */
  activity: AgentActivity;
  version: string | null;
  lastEventAt: string | null;
  errorCode: AgentRuntimeErrorCode | null;
}

// ------------------------------------------------------------------- what is installed

export const agentSoftwareAvailabilities = [
  'not_found',
  'detected',
  'multiple',
  'incompatible',
  'policy_blocked',
  'unknown',
] as const;
export type AgentSoftwareAvailability = (typeof agentSoftwareAvailabilities)[number];

export const agentIntegrationStates = [
  'not_configured',
  'installed',
  'update_available',
  'updating',
  'disabled',
  'trust_required',
  'restart_required',
  'active',
  'update_failed',
  'newer_than_client',
  'stale',
  'broken',
] as const;
export type AgentIntegrationState = (typeof agentIntegrationStates)[number];

export const agentInstanceStates = ['stopped', 'starting', 'online', 'degraded', 'offline', 'conflict'] as const;
export type AgentInstanceState = (typeof agentInstanceStates)[number];

export const agentEventHealths = ['inactive', 'never_seen', 'healthy', 'delayed', 'silent', 'protocol_error'] as const;
export type AgentEventHealth = (typeof agentEventHealths)[number];

/**
 * Four separate questions about one target: is the software there, is the plugin set up, does an
 * instance run, and do events arrive. The answers combine freely: 'detected', 'restart_required',
 * 'online' and 'never_seen' can all hold at once.
 */
export interface AgentRuntimeTargetStatus {
  target: AgentSourceId;
  availability: AgentSoftwareAvailability;
  integration: AgentIntegrationState;
  instance: AgentInstanceState;
  eventHealth: AgentEventHealth;
  detectedVersion: string | null;
  installedPluginVersion: string | null;
  expectedPluginVersion: string;
  /**
   * A list, unlike the single installed version: it can be empty, and it can hold several versions
   * or one that differs from the installed or the expected one.
   */
  loadedPluginVersions: string[];
  ownership: 'user_owned' | 'vantrel_managed';
  lastCheckedAt: string;
  lastEventAt: string | null;
  errorCode: AgentRuntimeErrorCode | null;
}

export interface AgentRuntimeDiscovery {
  /**
   * A literal type: code that builds a discovery with another number does not compile. Data read
   * at run time is not checked by it.
   */
  schemaVersion: 3;
  scannedAt: string;
  /** One for each app, command line or page that an agent runs in. */
  targets: AgentRuntimeTargetStatus[];
}

export interface AgentSelfTestStatus {
  status: 'not_run' | 'running' | 'passed' | 'failed';
  checkedAt: string | null;
  /**
   * The type does not tie this to the status, so 'failed' with null also compiles; code that sets
   * one has to set the other.
   */
  errorCode: 'SELF_TEST_FAILED' | null;
}

// -------------------------------------------------------------- what the pet reacts to

export interface AgentActivitySignal {
  /**
   * Tells two signals apart even when the session and the activity are the same, as when a session
   * becomes ready twice.
   */
  eventId: string;
  source: AgentRuntimeEventSource;
  session: AgentRuntimeEventSession;
  activity: AgentActivity;
}

/** Sent when the user tries out the pet's reaction in the settings. */
export interface AgentPreviewSignal {
  eventId: string;
  runtime: AgentRuntimeId;
  /**
   * Only two of the five activities can be previewed. With no source or session, a preview cannot
   * be matched to a session record.
   */
  activity: 'running' | 'ready';
}

export interface AgentPetActionSignal {
  eventId: string;
  /**
   * Fixed to one runtime, so an action signal for another one does not compile until this type is
   * widened.
   */
  runtime: 'dsh';
  action: PetAction;
}

export interface DshWebPetReport {
  protocolVersion: 2;
  petId: string;
  version: string;
  /**
   * Separate from visible: a loaded client may still be hidden.
   */
  clientLoaded: boolean;
  visible: boolean;
  checkedAt: string;
}

export interface AgentRuntimeOverview {
  globalActivity: AgentActivity;
  /**
   * A Record needs an entry for each runtime id, here and in selfTests. A new id therefore breaks
   * the build where these objects are written out, until it is filled in. The targets of the
   * discovery are an array, where a missing one goes unnoticed by the compiler.
   */
  runtimes: Record<AgentRuntimeId, AgentRuntimeStatus>;
  /** Newest first, as are the instances. */
  sessions: AgentRuntimeSessionRecord[];
  instances: AgentRuntimeInstanceRecord[];
  discovery: AgentRuntimeDiscovery;
  selfTests: Record<AgentRuntimeId, AgentSelfTestStatus>;
  /**
   * The three signals are independent and each is null when there is none, so more than one may be
   * set in the same overview.
   */
  activitySignal: AgentActivitySignal | null;
  previewSignal: AgentPreviewSignal | null;
  petActionSignal: AgentPetActionSignal | null;
  dshWebPet: DshWebPetReport | null;
}

export type AgentActionResult = OverviewActionResult<AgentRuntimeOverview, AgentRuntimeErrorCode>;
