import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AgentRuntimeEventIntegration } from '../../../shared/agentRuntime.ts';
import type { DshWebPetId } from '../../../shared/dshBridge.ts';

/** All that differs between two observers. It stands at the head of each. */
export interface ObserverDefinition {
  pet: { id: DshWebPetId; displayName: string; version: string };
  integration: AgentRuntimeEventIntegration;
}

type Dispose = () => void;

/** What DeepSeek Harness offers to a plugin, as far as it is used. Another version may lack any of it. */
export interface HostContext {
  effect(setup: () => Dispose, label: string): unknown;
  on(name: 'session/event', listener: (session: unknown, event: unknown) => void): unknown;
  inject?(services: readonly string[], callback: (context: ProjectionContext) => void): unknown;
  webServer: {
    register(route: {
      kind: 'exact';
      path: string;
      handler: (request: IncomingMessage, response: ServerResponse) => void;
    }): Dispose;
  };
}

export interface ProjectionContext extends Pick<HostContext, 'effect'> {
  sessionProjections: ProjectionRegistry;
}

export interface ProjectionRegistry {
  register(definition: object): unknown;
  snapshot(session: unknown): { values?: Record<string, unknown> } | undefined;
}

/** An error that reaches DeepSeek Harness ends it, a rejected promise too. */
export function quietly(action: () => unknown): void {
  const run = async () => void (await action());
  run().catch(() => {});
}
