import type { Off } from '../../../shared/emitter.ts';

/** What a plugin is to the platform, and the platform to a plugin. */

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
  /** For a duplicate that of the first. */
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
