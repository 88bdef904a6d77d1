import type { AgentRuntimeInstanceRecord, DshWebPetReport } from '../../shared/agentRuntime.ts';
import type { DshBridgeStatus, DshPetActionRequest } from '../../shared/dshBridge.ts';
import type { DshBridgeConsumers } from './adapter.ts';
import type { AgentSignals } from './signals.ts';
import type { AgentRuntimeStateStore } from './state.ts';

interface DshNewsGiven {
  state: AgentRuntimeStateStore;
  signals: AgentSignals;
  /** Runs a change of `state` and returns its error: with a full disk the change holds in memory. */
  store: (change: () => void) => unknown;
  now: () => string;
  /** Called when the overview has changed. */
  changed: () => void;
}

/** Brings what our plugin in DeepSeek Harness reports into the state and the signals. */
export class DshNews implements DshBridgeConsumers {
  readonly #given: DshNewsGiven;
  #webPet: DshWebPetReport | null = null;

  constructor(given: DshNewsGiven) {
    this.#given = given;
  }

  /** Last report about the small pet in the page of DeepSeek Harness. */
  get webPet(): DshWebPetReport | null {
    return this.#webPet;
  }

  onBridgeLost(): void {
    const { state, store, changed } = this.#given;
    if (!state.isEnabled('dsh')) return;
    store(() => state.resetRuntimeActivity('dsh'));
    state.setStatus('dsh', { connection: 'disconnected', errorCode: null });
    this.silence();
    changed();
  }

  onPetAction({ requestId, action }: DshPetActionRequest): void {
    const { state, signals } = this.#given;
    if (state.isEnabled('dsh')) signals.askPet(requestId, action);
  }

  onBridgeProof(status: DshBridgeStatus): void {
    const { state, store, now, changed } = this.#given;
    const record = instanceOf(status, now());
    if (!record) return;
    store(() => state.recordInstance(record));
    this.#webPet = status.webPet && { ...status.webPet, checkedAt: record.updatedAt };
    changed();
  }

  /** Forgets the last report, because DeepSeek Harness is gone or switched off. */
  silence(): void {
    this.#webPet = null;
    this.#given.signals.clearPetAction();
  }
}

/** Undefined while the plugin does not report all of its ids. */
function instanceOf(status: DshBridgeStatus, updatedAt: string): AgentRuntimeInstanceRecord | undefined {
  const { installationId, instanceId, pluginVersion, protocolVersion, capabilityDigest } = status;
  if (!installationId || !instanceId || !pluginVersion || !protocolVersion || !capabilityDigest) return undefined;
  const who = { provider: 'deepseek', runtime: 'dsh', surface: 'dsh_web', surfaceConfidence: 'verified' } as const;
  return {
    source: { ...who, installationId, instanceId },
    connection: 'connected',
    integration: { pluginVersion, protocolVersion, capabilityDigest },
    updatedAt,
  };
}
