import { randomUUID, timingSafeEqual } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  actionProtocolVersion,
  actionsAtOnce,
  bridgeTokenHeader,
  type DshBridgeSnapshot,
  type DshHeartbeatReply,
  type DshUiActionResult,
  isActionId,
  presenceLimitMs,
  uiCapabilityHeader,
  webPetAssetEndpoint,
  webPetProtocolVersion,
} from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { ObserverDefinition } from './host.ts';
import { quietly } from './host.ts';
import type { Pages } from './pages.ts';
import type { PhaseDirector } from './phases.ts';
import type { Reporter } from './reporter.ts';

const bodyLimits = { heartbeat: 2048, page: 16_384 };
const reportSpacingMs = 20_000;
const ownAddresses: readonly unknown[] = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];
/** Any other domain may belong to a stranger who lets it resolve to this machine. */
const ownNames = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i;

export interface BridgeGiven extends ObserverDefinition {
  tokenPath: string;
  /** Folder of the pet pictures. */
  assets: URL;
  phases: PhaseDirector;
  pages: Pages;
  reporter: Reporter;
  now: () => number;
}

/** Answers the requests of the desktop pet and of the pages, which share one address. */
export class Bridge {
  readonly #given: BridgeGiven;
  readonly #uiCapability = randomUUID();
  #lastHeartbeatAt = Number.NEGATIVE_INFINITY;
  #lastReportAt = Number.NEGATIVE_INFINITY;

  constructor(given: BridgeGiven) {
    this.#given = given;
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, headers, socket } = request;
    if (method === 'GET' || method === 'HEAD') {
      const isOurs = ownAddresses.includes(socket.remoteAddress) && ownNames.test(headers.host ?? '');
      return sendJson(response, 200, this.#snapshot(isOurs), method === 'HEAD');
    }
    if (method !== 'POST') return send(response, 405);
    if (!ownAddresses.includes(socket.remoteAddress)) return send(response, 403);
    const token = headers[bridgeTokenHeader];
    if (typeof token === 'string' && token) return this.#answerDesktop(token, request, response);
    return this.#answerPage(request, response);
  }

  async answerPicture(petId: string, { method }: IncomingMessage, response: ServerResponse): Promise<void> {
    if (method !== 'GET' && method !== 'HEAD') return send(response, 405);
    const picture = await readFile(new URL(`${petId}.webp`, this.#given.assets)).catch(() => undefined);
    if (!picture) return send(response, 404);
    const caching = 'private, max-age=31536000, immutable';
    response.writeHead(200, {
      'content-type': 'image/webp',
      'cache-control': caching,
      'content-length': picture.length,
    });
    response.end(method === 'HEAD' ? undefined : picture);
  }

  async #answerDesktop(token: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { tokenPath, pages, phases, reporter, pet, now } = this.#given;
    const expected = await readFile(tokenPath, 'utf8').catch(() => undefined);
    if (expected === undefined) return send(response, 503);
    if (!isSameSecret(token, expected.trim())) return send(response, 401);
    const body = await readJsonBody(request, bodyLimits.heartbeat);
    if (!body) return refuseBody(response);
    const acknowledged = Array.isArray(body.acknowledgedActionIds) ? body.acknowledgedActionIds : [];
    pages.acknowledgeActions(acknowledged.filter(isActionId).slice(0, actionsAtOnce));
    this.#lastHeartbeatAt = now();
    if (Math.abs(now() - this.#lastReportAt) >= reportSpacingMs) {
      this.#lastReportAt = now();
      quietly(() => reporter.tellRuntime('runtime.connected'));
    }
    const tab = pages.active;
    const reply: DshHeartbeatReply = {
      ...this.#identity(),
      vantrelConnected: true,
      activity: reporter.activity,
      webPet: {
        protocolVersion: webPetProtocolVersion,
        petId: pet.id,
        version: pet.version,
        clientLoaded: tab !== undefined,
        visible: Boolean(tab?.isVisible && tab.showsPet),
      },
      nativePet: phases.snapshot(tab?.foregroundId ?? null, now()),
      actionProtocolVersion,
      actions: pages.waitingActions,
    };
    sendJson(response, 200, reply);
  }

  async #answerPage(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pages, pet } = this.#given;
    if (!this.#isOurPage(request)) return send(response, 403);
    const body = await readJsonBody(request, bodyLimits.page);
    if (!body) return refuseBody(response);
    if (body.schemaVersion === 1 && body.kind === 'web_pet_presence') {
      if (!pages.takePresence(body, pet.id)) return send(response, 400);
      return sendJson(response, 200, { schemaVersion: 1, accepted: true });
    }
    const result: DshUiActionResult | undefined = this.#isDesktopThere()
      ? pages.takeAction(body)
      : { schemaVersion: 1, accepted: false, reason: 'VANTREL_UNAVAILABLE' };
    if (!result) return send(response, 400);
    const status = result.accepted ? 202 : result.reason === 'RATE_LIMITED' ? 429 : 409;
    sendJson(response, status, result);
  }

  #isOurPage({ headers }: IncomingMessage): boolean {
    const { host, origin, 'sec-fetch-site': site = 'same-origin', [uiCapabilityHeader]: capability } = headers;
    return (
      typeof capability === 'string' &&
      isSameSecret(capability, this.#uiCapability) &&
      site === 'same-origin' &&
      (origin === undefined || origin === `http://${host}` || origin === `https://${host}`)
    );
  }

  #snapshot(isOurs: boolean): DshBridgeSnapshot {
    const { pages, phases, reporter, pet, now } = this.#given;
    return {
      ...this.#identity(),
      vantrelConnected: this.#isDesktopThere(),
      activity: reporter.activity,
      webPetProtocolVersion,
      petId: pet.id,
      petName: pet.displayName,
      petVersion: pet.version,
      petAssetUrl: `${webPetAssetEndpoint}/${pet.id}.webp`,
      nativePet: phases.snapshot(pages.active?.foregroundId ?? null, now()),
      actionProtocolVersion,
      uiCapability: isOurs ? this.#uiCapability : null,
      lastAcknowledgedActionId: pages.lastAcknowledgedActionId,
    };
  }

  #identity() {
    const { reporter, integration } = this.#given;
    const { installationId, instanceId } = reporter;
    const { pluginVersion, protocolVersion, capabilityDigest } = integration;
    const who = { schemaVersion: 1, observer: true, installationId, instanceId } as const;
    return { ...who, pluginVersion, protocolVersion, capabilityDigest };
  }

  #isDesktopThere(): boolean {
    return Math.abs(this.#given.now() - this.#lastHeartbeatAt) < presenceLimitMs;
  }
}

function isSameSecret(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** Undefined for a body that is too long, incomplete or not JSON. */
function readJsonBody(request: IncomingMessage, limit: number): Promise<Record<string, unknown> | undefined> {
  return new Promise((resolve) => {
    const pieces: Buffer[] = [];
    let bytes = 0;
    request.on('data', (piece: Buffer | string) => {
      const more = Buffer.from(piece);
      bytes += more.length;
      if (bytes <= limit) pieces.push(more);
      else resolve(undefined);
    });
    request.on('end', () => {
      const text = Buffer.concat(pieces).toString('utf8');
      try {
        resolve(text.trim() ? (asRecord(JSON.parse(text)) ?? {}) : {});
      } catch {
        resolve(undefined);
      }
    });
    request.on('error', () => resolve(undefined));
    request.on('close', () => resolve(undefined));
  });
}

function send(response: ServerResponse, status: number, headers: Record<string, string> = {}): void {
  response.writeHead(status, { 'content-length': '0', ...headers });
  response.end();
}

/** Closes the connection, to not wait for the rest of the body. */
const refuseBody = (response: ServerResponse) => send(response, 400, { connection: 'close' });

function sendJson(response: ServerResponse, status: number, body: object, isHead = false): void {
  const text = JSON.stringify(body);
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
    'content-length': Buffer.byteLength(text),
  });
  response.end(isHead ? undefined : text);
}
