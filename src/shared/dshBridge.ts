/**
 * The protocol between the desktop pet, our plugin ("observer") in DeepSeek Harness, and the small pet in its page. All
 * requests go to the observer's endpoints, on this machine only.
 */

import type { AgentActivity, AgentRuntimeEventIntegration, DshWebPetReport } from './agentRuntime.ts';
import { asRecord } from './json.ts';
import { type NativePetId, nativePetIds } from './nativePets.ts';
import { defaultPetNames, type PetAction, petActions } from './values.ts';

export const dshPluginName = '@vantrel/dsh-vantrel-pal';
/** The plugin's name in earlier versions, which is removed. */
export const legacyDshPluginName = '@vantrel/dsh-agent-runtime-observer';
export const bridgeEndpoint = '/vantrel-pal/agent-runtime';
export const webPetAssetEndpoint = '/vantrel-pal/pets';
export const webPetProtocolVersion = 2;
export const nativePetSnapshotSchemaVersion = 2;
export const actionProtocolVersion = 1;

/** Headers that authenticate a request: the first from the desktop pet, the second from a page. */
export const bridgeTokenHeader = 'x-vantrel-agent-runtime-token';
export const uiCapabilityHeader = 'x-vantrel-ui-capability';
/** A pet or page that has been silent for longer counts as gone. Both report every five seconds. */
export const presenceLimitMs = 12_000;
export const presenceIntervalMs = 5000;
export const actionsAtOnce = 16;
export const sessionsAtOnce = 32;

export const dshWebPetIds = nativePetIds;
export type DshWebPetId = NativePetId;
export const defaultDshWebPetId: DshWebPetId = 'mossbell';
export const dshWebPetCatalog: Readonly<Record<DshWebPetId, { displayName: string; version: string }>> = {
  mossbell: { displayName: defaultPetNames.mossbell, version: '1.0.0' },
  brindelkit: { displayName: defaultPetNames.brindel, version: '1.0.0' },
};

const includes = <Value>(values: readonly Value[], value: unknown): value is Value =>
  (values as readonly unknown[]).includes(value);
export const isDshWebPetId = (id: unknown): id is DshWebPetId => includes(dshWebPetIds, id);
export const isPetAction = (action: unknown): action is PetAction => includes(petActions, action);
/** A whole number, 0 or more. */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
export const isActionId = (id: unknown): id is string => typeof id === 'string' && /^[A-Za-z0-9-]{1,80}$/.test(id);

// ------------------------------------------------------------- what the agent is doing

export const nativePetPhases = [
  'idle',
  'received',
  'working',
  'tooling',
  'needs_input',
  'recovering',
  'completed',
  'failed',
  'cancelled',
] as const;
export type NativePetPhase = (typeof nativePetPhases)[number];
export const isNativePetPhase = (phase: unknown): phase is NativePetPhase => includes(nativePetPhases, phase);

export interface NativePetTransition {
  id: string;
  kind: 'phase_changed';
  phase: NativePetPhase;
  occurredAt: string;
}

export interface PhaseCounts {
  running: number;
  needsInput: number;
  ready: number;
  blocked: number;
}

/** The total that a session of each phase counts towards. Idle and cancelled ones count nowhere. */
export const countedAs: Readonly<Partial<Record<NativePetPhase, keyof PhaseCounts>>> = {
  received: 'running',
  working: 'running',
  tooling: 'running',
  recovering: 'running',
  needs_input: 'needsInput',
  completed: 'ready',
  failed: 'blocked',
};

export interface NativePetPhaseSnapshot {
  schemaVersion: typeof nativePetSnapshotSchemaVersion;
  foreground: {
    sessionKey: string;
    phase: NativePetPhase;
    /** "derived" when the page has not said which session it shows. */
    confidence: 'verified' | 'derived';
    updatedAt: string;
  } | null;
  summary: PhaseCounts;
  transition: NativePetTransition | null;
}

// -------------------------------------------------------- the observer and the desktop pet

export type DshWebPetProof = Omit<DshWebPetReport, 'checkedAt'>;

/** What the observer reports about itself. */
export interface DshBridgeStatus {
  installationId: string | null;
  instanceId: string | null;
  pluginVersion: string | null;
  protocolVersion: number | null;
  capabilityDigest: string | null;
  webPet: DshWebPetProof | null;
}

export function isDshWebPetProof(value: unknown): value is DshWebPetProof {
  const { protocolVersion, petId, version, clientLoaded, visible } = asRecord(value) ?? {};
  return (
    protocolVersion === webPetProtocolVersion &&
    isDshWebPetId(petId) &&
    typeof version === 'string' &&
    version.length <= 40 &&
    typeof clientLoaded === 'boolean' &&
    typeof visible === 'boolean' &&
    (clientLoaded || !visible)
  );
}

/** A request from a page that the desktop pet does something. */
export interface DshPetActionRequest {
  requestId: string;
  action: PetAction;
  requestedAt: string;
}

export function isDshPetActionRequest(value: unknown): value is DshPetActionRequest {
  const { requestId, action, requestedAt } = asRecord(value) ?? {};
  return isActionId(requestId) && isPetAction(action) && typeof requestedAt === 'string' && requestedAt.length <= 40;
}

interface ObserverIdentity extends AgentRuntimeEventIntegration {
  schemaVersion: 1;
  observer: true;
  installationId: string;
  instanceId: string;
  vantrelConnected: boolean;
  activity: AgentActivity;
  nativePet: NativePetPhaseSnapshot;
  actionProtocolVersion: typeof actionProtocolVersion;
}

export interface DshHeartbeatReply extends ObserverIdentity {
  webPet: DshWebPetProof;
  actions: DshPetActionRequest[];
}

// ------------------------------------------------------------------ the observer and a page

export interface DshBridgeSnapshot extends ObserverIdentity {
  webPetProtocolVersion: typeof webPetProtocolVersion;
  petId: DshWebPetId;
  petName: string;
  petVersion: string;
  petAssetUrl: string;
  /** The secret for `uiCapabilityHeader`. Only pages on this machine get it, others get null. */
  uiCapability: string | null;
  lastAcknowledgedActionId: string | null;
}

export interface DshSessionSignal {
  sessionId: string;
  running: boolean;
  pending: boolean;
  completed: boolean;
  /** 0 when unknown. */
  updatedAt: number;
}

export interface DshWebPetPresence {
  schemaVersion: 1;
  kind: 'web_pet_presence';
  petId: DshWebPetId;
  tabId: string;
  /** When the user last interacted with the page; 0 for never. */
  interactionAt: number;
  visibility: 'visible' | 'hidden';
  petVisible: boolean;
  foregroundSessionId: string | null;
  sessionSignals: DshSessionSignal[];
  /** Changes of state that the page has shown. */
  acknowledgedTransitionIds: string[];
}

export interface DshUiActionRequest {
  schemaVersion: 1;
  action: PetAction;
  tabId: string;
  interactionAt: number;
}

export type DshUiActionResult =
  | { schemaVersion: 1; accepted: true; requestId: string }
  | { schemaVersion: 1; accepted: false; reason: 'VANTREL_UNAVAILABLE' | 'TAB_STALE' | 'RATE_LIMITED' };
