import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AgentRuntimeEventIntegration } from '../../../shared/agentRuntime.ts';
import type { DshWebPetId } from '../../../shared/dshBridge.ts';

/** What differs between installations of the observer. Its file begins with it. */
export interface ObserverDefinition {
  pet: { id: DshWebPetId; displayName: string; version: string };
  integration: AgentRuntimeEventIntegration;
}

type Dispose = () => void;

/** The part of DeepSeek Harness's plugin interface that we use. Other versions may lack any of it. */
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

/** Ignores errors and rejections, since any that reaches DeepSeek Harness ends it. */
export function quietly(action: () => unknown): void {
  const run = async () => void (await action());
  run().catch(() => {});
}
