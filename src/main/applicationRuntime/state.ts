import type { ApplicationRuntimeErrorCode, ApplicationRuntimeStatus } from '../../shared/applicationRuntime.ts';
import { type ApplicationDiscovery, type ApplicationRuntimeAdapter, emptyApplicationDiscovery } from './adapter.ts';
import type { ApplicationRuntimeEvent } from './events.ts';

const applicationInstanceTtlMs = 75_000;
const applicationEventHealthMs = 90_000;
const applicationSemanticKeyMemory = 512;
const instanceLimit = 200;
/** In case an integration opens sessions and never closes them. */
const sessionLimit = 1000;

interface Instance {
  lastSequence: number;
  /** Null before the first "runtime" event and after "runtime.disconnected". */
  heartbeatAt: string | null;
}

/** Puts the entry at the end of the map and drops the oldest ones above the limit. Returns their keys. */
function keepNewest<Key, Value>(map: Map<Key, Value>, limit: number, key: Key, value: Value): Key[] {
  map.delete(key);
  map.set(key, value);
  const gone = [...map.keys()].slice(0, Math.max(0, map.size - limit));
  for (const old of gone) map.delete(old);
  return gone;
}

const isWithin = (time: string, milliseconds: number, now: number) => now - Date.parse(time) <= milliseconds;

/** The problem to show for what was found, if any. */
function applicationDiscoveryErrorCode(found: ApplicationDiscovery): ApplicationRuntimeErrorCode | null {
  if (found.availability === 'not_found') return 'SOFTWARE_NOT_FOUND';
  if (!found.compatible) return 'UNSUPPORTED_VERSION';
  if (found.integration === 'not_installed') return 'INTEGRATION_NOT_INSTALLED';
  return found.integration === 'broken' ? 'SELF_TEST_FAILED' : null;
}

/** State of one application: what was found on the machine, and what it has reported since the pet was started. */
export class ApplicationRuntimeState {
  readonly #adapter: Pick<ApplicationRuntimeAdapter, 'runtimeId' | 'expectedExtensionVersion'>;
  readonly #instances = new Map<string, Instance>();
  /** Instance id of each open session. */
  readonly #sessions = new Map<string, string>();
  readonly #semanticKeys = new Map<string, true>();
  #discovery = emptyApplicationDiscovery;
  #lastCheckedAt: number;
  #lastEventAt: string | null = null;
  #hasSeenInvalidEvent = false;
  #errorCode: ApplicationRuntimeErrorCode | null = null;
  #restartRequired = false;

  constructor(adapter: Pick<ApplicationRuntimeAdapter, 'runtimeId' | 'expectedExtensionVersion'>, now: number) {
    this.#adapter = adapter;
    this.#lastCheckedAt = now;
  }

  /** Returns false for a repeated or outdated event. */
  apply(event: ApplicationRuntimeEvent): boolean {
    const { type, source, sequence, semanticKey, occurredAt } = event;
    const isHeartbeat = type === 'runtime.heartbeat';
    const known = this.#instances.get(source.instanceId);
    if (this.#semanticKeys.has(semanticKey)) return false;
    if (!isHeartbeat && known && sequence <= known.lastSequence) return false;
    keepNewest(this.#semanticKeys, applicationSemanticKeyMemory, semanticKey, true);
    const instance = known ?? { lastSequence: 0, heartbeatAt: null };
    if (!isHeartbeat) instance.lastSequence = sequence;
    const gone = keepNewest(this.#instances, instanceLimit, source.instanceId, instance);
    for (const id of gone) this.#forgetSessions(id);

    if (!this.#lastEventAt || Date.parse(this.#lastEventAt) < Date.parse(occurredAt)) this.#lastEventAt = occurredAt;
    this.#hasSeenInvalidEvent = false;
    this.#errorCode = null;
    this.#follow(event, instance);
    return true;
  }

  /** Records that an invalid event file was found. Returns whether that changes the status. */
  markInvalid(): boolean {
    const isNews = !this.#hasSeenInvalidEvent || this.#errorCode !== 'INVALID_EVENT';
    this.#hasSeenInvalidEvent = true;
    this.#errorCode = 'INVALID_EVENT';
    return isNews;
  }

  /** Null keeps the last discovery. */
  found(discovery: ApplicationDiscovery | null, now: number): void {
    this.#discovery = discovery ?? this.#discovery;
    this.#lastCheckedAt = now;
    this.#errorCode = applicationDiscoveryErrorCode(this.#discovery);
  }

  /** Running instances keep the old integration until they restart. */
  integrationChanged(): void {
    this.#restartRequired = this.#announced.length > 0;
  }

  failed(errorCode: ApplicationRuntimeErrorCode): void {
    this.#errorCode = errorCode;
  }

  status(now: number): ApplicationRuntimeStatus {
    const { availability, integration, detectedVersion, installedExtensionVersion } = this.#discovery;
    const { detectedProduct, detectedBuild, compatible } = this.#discovery;
    return {
      application: this.#adapter.runtimeId,
      availability,
      integration,
      instance: this.#instanceState(now),
      eventHealth: this.#eventHealth(now),
      detectedVersion,
      installedExtensionVersion,
      expectedExtensionVersion: this.#adapter.expectedExtensionVersion,
      activeSessionCount: this.#sessions.size,
      lastCheckedAt: new Date(this.#lastCheckedAt).toISOString(),
      lastEventAt: this.#lastEventAt,
      errorCode: this.#errorCode,
      detectedProduct,
      detectedBuild,
      compatible,
      restartRequired: this.#restartRequired,
    };
  }

  #follow({ type, source, session, occurredAt }: ApplicationRuntimeEvent, instance: Instance): void {
    if (type === 'runtime.disconnected') {
      instance.heartbeatAt = null;
      this.#forgetSessions(source.instanceId);
    } else if (type.startsWith('runtime.')) {
      instance.heartbeatAt = occurredAt;
      const isCurrent = source.extensionVersion === this.#adapter.expectedExtensionVersion;
      if (isCurrent && this.#discovery.integration === 'installed') this.#restartRequired = false;
    } else if (type.endsWith('.started')) {
      keepNewest(this.#sessions, sessionLimit, session.sessionId, source.instanceId);
    } else this.#sessions.delete(session.sessionId);
  }

  #forgetSessions(instanceId: string): void {
    for (const [id, owner] of this.#sessions) if (owner === instanceId) this.#sessions.delete(id);
  }

  get #announced(): string[] {
    return [...this.#instances.values()].flatMap(({ heartbeatAt }) => heartbeatAt ?? []);
  }

  #instanceState(now: number): ApplicationRuntimeStatus['instance'] {
    const heartbeats = this.#announced;
    if (heartbeats.length === 0) return 'not_running';
    return heartbeats.some((at) => isWithin(at, applicationInstanceTtlMs, now)) ? 'running' : 'stale';
  }

  #eventHealth(now: number): ApplicationRuntimeStatus['eventHealth'] {
    if (this.#hasSeenInvalidEvent) return 'invalid';
    if (!this.#lastEventAt) return 'never_seen';
    return isWithin(this.#lastEventAt, applicationEventHealthMs, now) ? 'healthy' : 'stale';
  }
}
