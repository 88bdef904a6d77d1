import type { Off } from '../../../shared/emitter.ts';
import type { PluginLifecycleState } from '../../../shared/plugins.ts';
import type { PluginManifest } from './manifest.ts';
import type { PluginStorageScope } from './storage.ts';

/** The interfaces between plugins and the plugin host. */

export interface PluginEventRequest {
  /** At least two words joined by dots: "agent.lifecycle.observed". */
  type: string;
  /** Of two events of one plugin with the same type and key, only the first is delivered. */
  idempotencyKey?: string;
  /** Plain JSON. */
  payload: unknown;
}

export interface PluginEvent {
  schemaVersion: 1;
  eventId: string;
  type: string;
  sourcePluginId: string;
  /** Counts the events of its plugin. */
  sequence: number;
  occurredAt: string;
  payload: unknown;
}

export interface PluginEventPublishResult {
  /** For a duplicate: the id of the first event. */
  eventId: string;
  deduplicated: boolean;
  delivered: number;
  failedSubscriberIds: readonly string[];
}

/** The event bus, as one plugin sees it. */
export interface PluginEvents {
  publish(request: PluginEventRequest): Promise<PluginEventPublishResult>;
  subscribe(type: string, handler: (event: PluginEvent) => unknown): Off;
}

/** Passed to every hook of a runtime; always the same object. */
export interface PluginRuntimeContext<Capabilities> {
  readonly manifest: PluginManifest;
  /** Aborted when the runtime is disposed of: whatever it still does ends now. */
  readonly signal: AbortSignal;
  readonly events: PluginEvents;
  /** Only with the permission "storage.namespaced". */
  readonly storage?: PluginStorageScope;
  readonly capabilities: Capabilities;
}

type Hook<Capabilities> = (context: PluginRuntimeContext<Capabilities>) => unknown;

/**
 * The hooks of a plugin. They may be asynchronous, but one that takes too long counts as failed. `register` comes once,
 * before the first `activate`, and `dispose` last. A runtime that was deactivated may be activated again.
 */
export interface PluginRuntime<Capabilities> {
  register?: Hook<Capabilities>;
  activate?: Hook<Capabilities>;
  pause?: Hook<Capabilities>;
  resume?: Hook<Capabilities>;
  deactivate?: Hook<Capabilities>;
  dispose?: Hook<Capabilities>;
}

export type PluginErrorCode = 'DEPENDENCY_UNAVAILABLE' | 'HOOK_FAILED' | 'HOOK_TIMEOUT' | 'SAFE_MODE';

export interface PluginRuntimeStatus {
  pluginId: string;
  state: PluginLifecycleState;
  errorCode: PluginErrorCode | null;
  /** When it came into this state. */
  updatedAt: string;
}

export interface PluginHostSnapshot {
  safeMode: boolean;
  safeModeReason: 'forced' | 'required-plugin-failure' | null;
  /** Sorted by id. */
  plugins: readonly PluginRuntimeStatus[];
}
