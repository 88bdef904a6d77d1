/** What the manager asks of each agent's adapter, and how failures are told apart. */

import type { AgentConnectionState, AgentRuntimeErrorCode } from '../../shared/agentRuntime.ts';
import type { DshBridgeStatus, DshPetActionRequest } from '../../shared/dshBridge.ts';
import type { AgentRuntimeEvent } from './events.ts';

export interface AgentConnectionResult {
  version: string | null;
  /** True only when the agent answered by itself. */
  connected: boolean;
}

export interface PluginProbe {
  integration: 'not_configured' | 'installed' | 'disabled' | 'broken';
  installedVersion: string | null;
  capabilityDigest: string | null;
  installationPath?: string;
  errorCode?: 'DEPENDENCY_UNAVAILABLE' | null;
}

export interface SoftwareProbe {
  availability: 'not_found' | 'detected' | 'multiple' | 'unknown';
  version: string | null;
  /** What runs it from a command line. */
  command: string | null;
}

export interface AgentRuntimeAdapter {
  /** Puts the integration into the agent and looks whether it is there. */
  install(): Promise<AgentConnectionResult>;
  update(): Promise<AgentConnectionResult>;
  resume(): Promise<AgentConnectionResult>;
  pause(): Promise<void>;
  /** Fails when the integration is not intact. */
  selfTest(): Promise<void>;
  uninstall(): Promise<void>;
  /** For agents that cannot be asked by a command of their own. */
  probePlugin?(): Promise<PluginProbe>;
  /** DeepSeek Harness only: installs it with this pet in its page. */
  installPet?(petId: string): Promise<AgentConnectionResult>;
  /** The pet quits. */
  shutdown?(): Promise<void>;
}

/** What DeepSeek Harness says over its own line. */
export interface DshBridgeConsumers {
  /** It had answered, and does not any more. */
  onBridgeLost(): void;
  /** Told once for each that the user asked for. */
  onPetAction(request: DshPetActionRequest): void;
  /** At every change, and now and then as a sign of life. */
  onBridgeProof(status: DshBridgeStatus): void;
}

/** Takes the events of one runtime in place of the state, and leads them back to its consumer. */
export interface PluginEventRouter {
  setEventConsumer(consumer: ((event: AgentRuntimeEvent) => boolean | Promise<boolean>) | null): void;
  /** Says at once whether the plugin runs, and every change from then on. */
  setPluginLifecycleConsumer?(consumer: ((isActive: boolean) => void) | null): void;
  /** Only DeepSeek Harness has such a line. */
  setBridgeConsumers?(consumers: DshBridgeConsumers | null): void;
  routeEvent(event: AgentRuntimeEvent): Promise<boolean>;
}

/** The codes by which a failing adapter says what is wrong. */
const ownCodes: readonly unknown[] = [
  'UNSUPPORTED_VERSION',
  'RUNTIME_ALREADY_RUNNING',
  'PORT_IN_USE',
  'DEPENDENCY_UNAVAILABLE',
  'START_FAILED',
  'INVALID_WORKSPACE',
  'OPEN_FAILED',
] satisfies AgentRuntimeErrorCode[];

export const agentRuntimeError = (runtimeCode: AgentRuntimeErrorCode, message: string = runtimeCode) =>
  Object.assign(new Error(message), { runtimeCode });

export function agentRuntimeErrorCodeFor(
  error: unknown,
  otherwise: AgentRuntimeErrorCode = 'START_FAILED',
): AgentRuntimeErrorCode {
  const { runtimeCode, code } = (error ?? {}) as { runtimeCode?: AgentRuntimeErrorCode; code?: unknown };
  if (runtimeCode && ownCodes.includes(runtimeCode)) return runtimeCode;
  return code === 'ENOENT' ? 'COMMAND_NOT_FOUND' : otherwise;
}

export function connectionForErrorCode(code: AgentRuntimeErrorCode): AgentConnectionState {
  if (code === 'COMMAND_NOT_FOUND') return 'not_installed';
  return code === 'UNSUPPORTED_VERSION' ? 'incompatible' : 'error';
}
