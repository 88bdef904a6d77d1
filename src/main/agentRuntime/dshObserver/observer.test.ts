import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request as httpRequest, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import {
  bridgeEndpoint,
  type DshBridgeSnapshot,
  type DshBridgeStatus,
  type DshPetActionRequest,
} from '../../../shared/dshBridge.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { dshObserverServerScript } from '../dshBundle.ts';
import { DshHeartbeat } from '../dshHeartbeat.ts';
import { type AgentRuntimeEvent, AgentRuntimeEventSchema } from '../events.ts';
import type { HostContext } from './host.ts';

const folder = temporaryFolder({ until: afterAll });
let observer: { apply(context: unknown): void };
beforeAll(async () => {
  const entryPoints = [join(import.meta.dirname, 'index.ts')];
  const { outputFiles } = await build({ entryPoints, bundle: true, platform: 'node', format: 'esm', write: false });
  writeFileSync(join(folder, 'index.mjs'), dshObserverServerScript('mossbell', outputFiles[0]?.text ?? ''));
  mkdirSync(join(folder, 'assets'));
  writeFileSync(join(folder, 'assets/mossbell.webp'), 'picture');
  observer = await import(/* @vite-ignore */ pathToFileURL(join(folder, 'index.mjs')).href);
});

let home: string;
let server: Server;
let port: number;
let emit: (session: unknown, event: unknown) => void;
const tokenPath = () => join(home, 'token');
const outbox = () => join(home, 'outbox');
const token = 'a'.repeat(64);

/** DeepSeek Harness as a plugin sees it. */
function hostWith(routes: Map<string, RequestListener>): HostContext {
  return {
    effect: (setup) => setup(),
    on: (_, listener) => {
      emit = listener;
    },
    webServer: {
      register: ({ path, handler }) => {
        routes.set(path, handler);
        return () => {};
      },
    },
  };
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2027, 0, 1) });
  home = mkdtempSync(join(folder, 'home-'));
  writeFileSync(tokenPath(), `${token}\n`);
  vi.stubEnv('VANTREL_AGENT_RUNTIME_OUTBOX', outbox());
  vi.stubEnv('VANTREL_DSH_BRIDGE_TOKEN_PATH', tokenPath());
  const routes = new Map<string, RequestListener>();
  observer.apply(hostWith(routes));
  server = createServer((request, response) => routes.get(request.url ?? '')?.(request, response));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  port = (server.address() as AddressInfo).port;
});
afterEach(() => {
  server.closeAllConnections();
  server.close();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const pass = (milliseconds: number) => void vi.setSystemTime(Date.now() + milliseconds);

interface Call {
  method?: string;
  path?: string;
  headers?: Record<string, string>;
  body?: unknown;
}
/** A request as any program of this machine can send it: unlike a browser, it can set any header. */
function call({ method = 'POST', path = bridgeEndpoint, headers = {}, body }: Call = {}) {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const request = httpRequest({ host: '127.0.0.1', port, path, method, headers, agent: false }, (response) => {
      let text = '';
      response.on('data', (piece) => (text += piece));
      response.on('end', () => resolve({ status: response.statusCode ?? 0, text }));
    });
    request.on('error', reject);
    request.end(typeof body === 'string' ? body : JSON.stringify(body));
  });
}
const look = async (headers = {}): Promise<DshBridgeSnapshot> =>
  JSON.parse((await call({ method: 'GET', headers })).text);
const beat = (acknowledgedActionIds: unknown[] = []) =>
  call({ headers: { 'x-vantrel-agent-runtime-token': token }, body: { schemaVersion: 1, acknowledgedActionIds } });

async function openPage(tabId: string) {
  const { uiCapability } = await look();
  const headers = { 'x-vantrel-ui-capability': uiCapability ?? '' };
  const say = (changes: object = {}) => {
    const who = { schemaVersion: 1, kind: 'web_pet_presence', petId: 'mossbell', tabId };
    const state = { interactionAt: Date.now(), visibility: 'visible', petVisible: true };
    return call({ headers, body: { ...who, ...state, ...changes } });
  };
  const ask = async (action: string) => {
    const { status, text } = await call({ headers, body: { schemaVersion: 1, action, tabId, interactionAt: 0 } });
    return `${status} ${text && (JSON.parse(text).reason ?? 'accepted')}`.trim();
  };
  await say();
  return { headers, say, ask };
}

const told = (): AgentRuntimeEvent[] =>
  readdirSync(outbox())
    .filter((name) => name.endsWith('.json'))
    .map((name) => AgentRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox(), name), 'utf8'))))
    .filter(({ type }) => type !== 'runtime.connected')
    .sort((a, b) => a.sequence - b.sequence);

test('a session is told by kinds of events, and nothing of what it is about leaves', async () => {
  const steps: [type: string, phase: string, told: string | null, reason?: string][] = [
    ['turn/start', 'working', 'turn.started'],
    ['user/message', 'received', null],
    ['tool/call', 'tooling', null],
    ['approval/asked', 'needs_input', 'approval.requested'],
    ['approval/decided', 'working', 'approval.resolved'],
    ['llm/retry-started', 'recovering', null],
    ['turn/end', 'failed', 'runtime.blocked', 'max-tokens'],
    ['turn/end', 'cancelled', 'turn.ended', 'cancelled'],
    ['turn/end', 'completed', 'turn.ready', 'completed'],
    ['unheard/of', 'completed', null],
  ];
  for (const [seq, [type, phase, , kind]] of steps.entries()) {
    const data = { text: 'treasure', turn: 't1', reason: { kind, detail: 'treasure' } };
    emit({ id: 'treasure', title: 'treasure' }, { type, seq, time: Date.now(), data });
    const { nativePet } = await look();
    expect([type, nativePet.foreground?.phase]).toEqual([type, phase]);
    pass(1000);
  }
  const expected = steps.flatMap(([, , type]) => type ?? []);
  await expect.poll(() => told().map(({ type }) => type)).toEqual(expected);
  const all = readdirSync(outbox()).map((name) => name + readFileSync(join(outbox(), name), 'utf8'));
  expect([...all, JSON.stringify(await look()), (await beat()).text].join()).not.toMatch(/treasure|t1/);
});

test('what was told is known again, also without the numbers of DeepSeek Harness', async () => {
  const session = { sessionId: 's' };
  for (const event of [{ seq: 7 }, { seq: 7 }, {}]) emit(session, { type: 'turn/start', ...event });
  await expect.poll(told).toHaveLength(3);
  expect(told().map(({ sequence }) => sequence)).toEqual([7, 7, 8]);
  const [first, again, next] = told();
  expect(again?.semanticKey).toBe(first?.semanticKey);
  expect(next?.semanticKey).not.toBe(first?.semanticKey);
});

test('the pet on the desktop does once what a page asks for, and hears when the page goes', async () => {
  const actions: string[] = [];
  const proofs: DshBridgeStatus[] = [];
  let lost = 0;
  const clock = new ManualClock(Date.now());
  const heartbeat = new DshHeartbeat({
    tokenPath: tokenPath(),
    clock,
    port,
    onBridgeLost: () => (lost += 1),
    onPetAction: ({ action }: DshPetActionRequest) => actions.push(action),
    onBridgeProof: (status) => proofs.push(status),
  });
  const page = await openPage('tab-one-1');
  expect(await page.ask('celebrate')).toBe('409 VANTREL_UNAVAILABLE');
  expect(await heartbeat.exchange()).toBe(true);
  expect([await page.ask('celebrate'), await page.ask('rest')]).toEqual(['202 accepted', '429 RATE_LIMITED']);
  await heartbeat.exchange();
  await heartbeat.exchange();
  expect([actions, (await look()).lastAcknowledgedActionId]).toEqual([['celebrate'], expect.stringMatching(/-/)]);
  expect(proofs.map(({ webPet }) => webPet?.visible)).toEqual([true]);
  await page.say({ visibility: 'hidden' });
  await heartbeat.exchange();
  expect(proofs.map(({ webPet }) => webPet?.visible)).toEqual([true, false]);

  // After this time an answer is reported again, which shows that the first heartbeat has arrived.
  clock.advance(30_000);
  heartbeat.start();
  await expect.poll(() => proofs.length).toBe(3);
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
  for (let failures = 0; failures < 5; failures++) {
    clock.advance(5000);
    await heartbeat.exchange();
  }
  await expect.poll(() => lost).toBe(1);
  heartbeat.stop();
});

test('an answer that comes after the heartbeat was stopped counts for nothing', async () => {
  const heard: unknown[] = [];
  const hear = (what: unknown) => void heard.push(what);
  const given = { onBridgeLost: () => hear('lost'), onPetAction: hear, onBridgeProof: hear };
  const heartbeat = new DshHeartbeat({ tokenPath: tokenPath(), clock: new ManualClock(), port, ...given });
  const answer = heartbeat.exchange();
  heartbeat.stop();
  expect([await answer, heard]).toEqual([false, []]);
});

test('only our own pages and the pet itself are listened to', async () => {
  const { headers, say } = await openPage('tab-one-1');
  const host = `127.0.0.1:${port}`;
  const action = { schemaVersion: 1, action: 'greet', tabId: 'tab-one-1', interactionAt: 0 };
  const beatHeaders = { 'x-vantrel-agent-runtime-token': token };
  const refused: [expected: number, call: Call][] = [
    [405, { method: 'PUT' }],
    [403, { body: action }],
    [403, { headers: { 'x-vantrel-ui-capability': 'guess' }, body: action }],
    [403, { headers: { ...headers, origin: 'http://evil.example' }, body: action }],
    [403, { headers: { ...headers, 'sec-fetch-site': 'cross-site' }, body: action }],
    [401, { headers: { 'x-vantrel-agent-runtime-token': 'b'.repeat(64) } }],
    [400, { headers: beatHeaders, body: 'x'.repeat(2049) }],
    [400, { headers: beatHeaders, body: '{"half' }],
    [400, { headers, body: 'x'.repeat(1_000_000) }],
    [200, { headers: { ...beatHeaders, origin: `http://${host}` }, body: ' ' }],
    [400, { headers: { ...headers, origin: `http://${host}` }, body: { ...action, action: 'format_disk' } }],
    [202, { headers: { ...headers, origin: `http://${host}`, 'sec-fetch-site': 'same-origin' }, body: action }],
    [404, { method: 'GET', path: '/vantrel-pal/pets/brindelkit.webp' }],
    [405, { path: '/vantrel-pal/pets/mossbell.webp' }],
  ];
  for (const [expected, given] of refused) expect([given, (await call(given)).status]).toEqual([given, expected]);
  expect((await call({ method: 'GET', path: '/vantrel-pal/pets/mossbell.webp' })).text).toBe('picture');
  for (const odd of [{ petId: 'brindelkit' }, { tabId: 'x' }, { interactionAt: -1 }, { petVisible: 1 }]) {
    expect((await say(odd)).status).toBe(400);
  }
  // Pages under domains that resolve to this machine.
  const names = ['evil.example', `localhost:${port}`, '[::1]:80', '127.0.0.1.evil.example'];
  const learned = await Promise.all(names.map(async (name) => (await look({ host: name })).uiCapability !== null));
  expect(learned).toEqual([false, true, true, false]);
  rmSync(tokenPath());
  expect((await beat()).status).toBe(503);
});

test('the page that the user looks at decides which session counts, and what was shown', async () => {
  const signal = (sessionId: string, changes: object) => {
    return { sessionId, running: false, pending: false, completed: false, updatedAt: 0, ...changes };
  };
  const front = await openPage('tab-front');
  const back = await openPage('tab-behind');
  pass(1000);
  await front.say({
    foregroundSessionId: 'one',
    sessionSignals: [signal('one', { completed: true }), signal('two', { pending: true }), signal('../x', {}), 5],
  });
  emit({ id: 'three' }, { type: 'turn/start', seq: 1 });
  expect((await look()).nativePet).toMatchObject({
    foreground: { phase: 'completed', confidence: 'verified' },
    summary: { running: 1, needsInput: 1, ready: 1, blocked: 0 },
    transition: null,
  });
  await front.say({ foregroundSessionId: 'three' });
  const shown = (await look()).nativePet.transition;
  expect(shown).toMatchObject({ phase: 'working' });
  await back.say({ visibility: 'hidden', acknowledgedTransitionIds: [shown?.id] });
  expect((await look()).nativePet.transition).toEqual(shown);
  await front.say({ foregroundSessionId: 'three', acknowledgedTransitionIds: [shown?.id] });
  expect((await look()).nativePet.transition).toBeNull();
  pass(12_000);
  expect(JSON.parse((await beat()).text).webPet).toMatchObject({ clientLoaded: false, visible: false });
});

test('whatever a version of DeepSeek Harness lacks or refuses, it goes on', async () => {
  const unhandled: unknown[] = [];
  const hear = (error: unknown) => void unhandled.push(error);
  process.on('unhandledRejection', hear);
  const fail = () => {
    throw new Error('odd');
  };
  const reject = () => Promise.reject(new Error('odd'));
  const handlers: ((...given: unknown[]) => void)[] = [];
  const odd = { register: fail, snapshot: fail };
  const hosts = [
    undefined,
    {},
    { effect: fail, on: fail, inject: fail, webServer: {} },
    { effect: reject, on: reject, inject: reject },
    {
      effect: (setup: () => unknown) => setup(),
      on: (_: string, listener: () => void) => handlers.push(listener),
      inject: (_: unknown, callback: (context: unknown) => void) => callback({ sessionProjections: odd }),
      webServer: { register: ({ handler }: { handler: () => void }) => handlers.push(handler) },
    },
  ];
  vi.stubEnv('VANTREL_AGENT_RUNTIME_OUTBOX', '/dev/full/outbox');
  for (const host of hosts) expect(() => observer.apply(host)).not.toThrow();
  const circular: Record<string, unknown> = { type: 'turn/start' };
  circular.turn = Object.create(null);
  for (const handler of handlers) {
    for (const given of [[], [null, null], [{}, circular], [{ id: 's' }, { type: 'turn/end', time: 9e15 }]]) {
      expect(() => handler(...given)).not.toThrow();
    }
  }
  await new Promise((resolve) => setTimeout(resolve, 50));
  process.off('unhandledRejection', hear);
  expect([handlers.length, unhandled]).toEqual([4, []]);
});
