/** What the manager asks of each agent's adapter, and how failures are told apart. */

import type { AgentConnectionState, AgentRuntimeErrorCode } from '../../shared/agentRuntime.ts';
import type { DshBridgeStatus, DshPetActionRequest } from '../../shared/dshBridge.ts';
import { errorCodeOf } from '../base/codedError.ts';
import { ToolError } from '../base/outsideTools.ts';
import type { AgentRuntimeEvent } from './events.ts';

export interface AgentConnectionResult {
  version: string | null;
  /** True only when the agent itself has answered. Being installed is not enough. */
  connected: boolean;
}

export interface PluginProbe {
  integration: 'not_configured' | 'installed' | 'disabled' | 'broken';
  installedVersion: string | null;
  capabilityDigest: string | null;
  /** The agent loads it from another folder than ours, as after the pet's data was moved. */
  isElsewhere?: boolean;
  errorCode?: 'DEPENDENCY_UNAVAILABLE' | null;
}

export interface SoftwareProbe {
  availability: 'not_found' | 'detected' | 'multiple' | 'unknown';
  version: string | null;
  /** Path of its command line program. */
  command: string | null;
}

export const missingSoftwareProbe: SoftwareProbe = { availability: 'not_found', version: null, command: null };
export const pluginProbe = (
  integration: PluginProbe['integration'],
  errorCode: 'DEPENDENCY_UNAVAILABLE' | null = null,
): PluginProbe => ({ integration, installedVersion: null, capabilityDigest: null, errorCode });
export const brokenPluginProbe = pluginProbe('broken');

export interface AgentRuntimeAdapter {
  /** Installs the integration in the agent and checks the result. */
  install(): Promise<AgentConnectionResult>;
  update(): Promise<AgentConnectionResult>;
  resume(): Promise<AgentConnectionResult>;
  pause(): Promise<void>;
  /** Throws when the integration is missing or damaged. */
  selfTest(): Promise<void>;
  uninstall(): Promise<void>;
  /** Looks up our plugin in the agent. A rejection counts as a broken plugin. */
  probePlugin(): Promise<PluginProbe>;
  /** DeepSeek Harness only: installs it with this pet in its page. */
  installPet?(petId: string): Promise<AgentConnectionResult>;
  /** Called when the pet quits. */
  shutdown?(): Promise<void>;
}

/** Takes what our plugin in DeepSeek Harness answers to the pet's heartbeat. */
export interface DshBridgeConsumers {
  /** The plugin has stopped answering. */
  onBridgeLost(): void;
  /** The user has requested an action of the desktop pet. Called once for each request. */
  onPetAction(request: DshPetActionRequest): void;
  /** Called at every change, and regularly as a sign of life. */
  onBridgeProof(status: DshBridgeStatus): void;
}

/** Leads the events of one runtime through its plugin, which passes them on to the consumer. */
export interface PluginEventRouter {
  setEventConsumer(consumer: ((event: AgentRuntimeEvent) => boolean | Promise<boolean>) | null): void;
  /** The consumer is called at once with whether the plugin runs, and at every change. */
  setPluginLifecycleConsumer?(consumer: ((isActive: boolean) => void) | null): void;
  /** DeepSeek Harness only. */
  setBridgeConsumers?(consumers: DshBridgeConsumers | null): void;
  routeEvent(event: AgentRuntimeEvent): Promise<boolean>;
}

/** Codes that are shown as an adapter has thrown them. Any other error gets the caller's general code. */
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

/** Reason of a failed action for the log. Messages of other errors can contain paths, or what stands in a file. */
export function loggedReasonOf(error: unknown): string | null {
  if (!(error instanceof Error)) return null;
  const isFixed = error instanceof ToolError || /^[A-Z_]+$/.test(error.message);
  return isFixed ? error.message : (errorCodeOf(error) ?? error.name);
}
