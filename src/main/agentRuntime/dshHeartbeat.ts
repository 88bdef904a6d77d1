import { readFileSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import {
  actionsAtOnce,
  bridgeEndpoint,
  bridgeTokenHeader,
  type DshBridgeStatus,
  type DshPetActionRequest,
  isDshPetActionRequest,
  isDshWebPetProof,
  presenceIntervalMs,
} from '../../shared/dshBridge.ts';
import type { Off } from '../../shared/emitter.ts';
import { asRecord, parseJson } from '../../shared/json.ts';
import { http } from '../base/http.ts';
import type { DshBridgeConsumers } from './adapter.ts';
import { dshWebPort } from './dshWeb.ts';
import { isOpaqueId } from './opaqueIds.ts';

const idleLimitMs = 750;
const readLimit = 4096;
const shortestToken = 32;
const proofIntervalMs = 30_000;
const failuresUntilLost = 3;
const seenActionLimit = 64;

export interface DshBridgeAnswer extends DshBridgeStatus {
  actions: DshPetActionRequest[];
}

/** Null when another program has answered. */
function readAnswer(text: string): DshBridgeAnswer | null {
  const answer = asRecord(parseJson(text));
  if (answer?.schemaVersion !== 1 || answer.observer !== true) return null;
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
  const opaque = (value: unknown) => (isOpaqueId(textOf(value)) ? textOf(value) : null);
  const { pluginVersion, protocolVersion, capabilityDigest, webPet, actions } = answer;
  return {
    installationId: opaque(answer.installationId),
    instanceId: opaque(answer.instanceId),
    pluginVersion: typeof pluginVersion === 'string' ? pluginVersion.slice(0, 80) : null,
    protocolVersion:
      Number.isSafeInteger(protocolVersion) && Number(protocolVersion) > 0 ? Number(protocolVersion) : null,
    capabilityDigest: /^[0-9a-f]{64}$/.test(textOf(capabilityDigest)) ? textOf(capabilityDigest) : null,
    webPet: isDshWebPetProof(webPet) ? webPet : null,
    actions: Array.isArray(actions) ? actions.filter(isDshPetActionRequest).slice(0, actionsAtOnce) : [],
  };
}

/** Tells the observer, our plugin in DeepSeek Harness, that the pet runs. Null without a valid answer. */
export function postDshBridgeHeartbeat(
  port: number,
  token: string,
  acknowledged: readonly string[],
): Promise<DshBridgeAnswer | null> {
  const body = JSON.stringify({ schemaVersion: 1, acknowledgedActionIds: acknowledged.slice(0, actionsAtOnce) });
  const headers = {
    [bridgeTokenHeader]: token,
    'content-type': 'application/json; charset=utf-8',
    'content-length': Buffer.byteLength(body),
  };
  const where = { host: '127.0.0.1', port, path: bridgeEndpoint, method: 'POST', agent: false } as const;
  return new Promise((resolve) => {
    const post = http.request({ ...where, headers, timeout: idleLimitMs }, (response) => {
      let text = '';
      response.setEncoding('utf8');
      response.on('data', (piece: string) => {
        if (text.length < readLimit) text += piece;
      });
      response.on('end', () => resolve(response.statusCode === 200 ? readAnswer(text) : null));
      response.on('error', () => resolve(null));
      response.on('close', () => resolve(null));
    });
    post.on('timeout', () => post.destroy());
    post.on('error', () => resolve(null));
    post.on('close', () => resolve(null));
    post.end(body);
  });
}

/** The secret by which the observer recognizes the pet. Undefined while there is no complete one. */
export function readDshBridgeToken(path: string): string | undefined {
  try {
    const token = readFileSync(path, 'utf8').trim();
    return token.length >= shortestToken ? token : undefined;
  } catch {
    return undefined;
  }
}

export interface DshHeartbeatGiven extends DshBridgeConsumers {
  tokenPath: string;
  clock: Clock;
  port?: number;
}

/** Regularly tells the observer in DeepSeek Harness that the pet runs, and handles its answers. */
export class DshHeartbeat {
  readonly #given: DshHeartbeatGiven;
  readonly #unacknowledged = new Set<string>();
  #seen: string[] = [];
  #proof = { key: '', at: Number.NEGATIVE_INFINITY };
  #timer: Off = () => {};
  #wasActive = false;
  #failures = 0;
  #stops = 0;

  constructor(given: DshHeartbeatGiven) {
    this.#given = given;
  }

  /** Number of stops so far, by which a caller can tell whether it was stopped meanwhile. */
  get stops(): number {
    return this.#stops;
  }

  start(): void {
    this.stop();
    this.#timer = this.#given.clock.every(presenceIntervalMs, () => void this.#beat());
    void this.#beat();
  }

  stop(): void {
    this.#stops += 1;
    this.#timer();
    this.#wasActive = false;
    this.#failures = 0;
  }

  /** Sends one heartbeat and handles the answer. False without one. */
  async exchange(): Promise<boolean> {
    const status = await this.#post();
    if (!status) return false;
    this.#prove(status);
    // New actions are acknowledged at once, since the page waits for it.
    if (this.#accept(status.actions)) {
      const next = await this.#post();
      if (next) this.#accept(next.actions);
    }
    return true;
  }

  async #beat(): Promise<void> {
    const stops = this.#stops;
    const isThere = await this.exchange();
    if (stops !== this.#stops) return;
    if (isThere) {
      this.#wasActive = true;
      this.#failures = 0;
      return;
    }
    this.#failures += 1;
    if (!this.#wasActive || this.#failures < failuresUntilLost) return;
    this.#wasActive = false;
    this.#given.onBridgeLost();
  }

  /** Null without an answer, and when it was stopped meanwhile. */
  async #post(): Promise<DshBridgeAnswer | null> {
    const { tokenPath, port = dshWebPort } = this.#given;
    const stops = this.#stops;
    const token = readDshBridgeToken(tokenPath);
    if (!token) return null;
    const acknowledged = [...this.#unacknowledged].slice(0, actionsAtOnce);
    const status = await postDshBridgeHeartbeat(port, token, acknowledged);
    if (!status || stops !== this.#stops) return null;
    for (const id of acknowledged) this.#unacknowledged.delete(id);
    return status;
  }

  #prove(status: DshBridgeStatus): void {
    const { installationId, instanceId, pluginVersion, protocolVersion, capabilityDigest, webPet } = status;
    const who = [installationId, instanceId, pluginVersion, protocolVersion, capabilityDigest];
    const key = [...who, webPet?.petId, webPet?.version, webPet?.clientLoaded, webPet?.visible].join(':');
    const now = this.#given.clock.now();
    if (key === this.#proof.key && Math.abs(now - this.#proof.at) < proofIntervalMs) return;
    this.#proof = { key, at: now };
    this.#given.onBridgeProof(status);
  }

  /** Acknowledges known actions too, or they would be sent again. Returns whether any was new. */
  #accept(actions: readonly DshPetActionRequest[]): boolean {
    let isNew = false;
    for (const action of actions) {
      const { requestId } = action;
      this.#unacknowledged.add(requestId);
      if (this.#seen.includes(requestId)) continue;
      this.#seen = [...this.#seen, requestId].slice(-seenActionLimit);
      isNew = true;
      this.#given.onPetAction(action);
    }
    return isNew;
  }
}
