import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { Emitter } from '../../shared/emitter.ts';
import type { WechatCycleSummary } from '../../shared/wechat.ts';
import { WechatExperimentError, WechatStateError, WechatTransportError } from './errors.ts';
import type { WechatPairingProgress } from './pairing.ts';
import { WechatExperimentRuntime } from './wechatExperimentRuntime.ts';
import type { WechatStateLoadResult } from './wechatStateStore.ts';

const pairedAt = '2026-05-03T08:00:00.000Z';
const stored = (consentVersion = 2): WechatStateLoadResult => ({
  ...{ status: 'ready', recoveredFromBackup: false, rewrapped: false },
  state: {
    ...{ schemaVersion: 1, accountId: 'bot', userId: 'me', token: 't', baseUrl: 'https://weixin.qq.com' },
    ...{ syncCursor: '', recentMessageIds: [], pairedAt, consentVersion, consentedAt: pairedAt },
  },
});
const summary: WechatCycleSummary = {
  ...{ received: 1, replied: 1, modelReplies: 1, guidanceReplies: 0 },
  ...{ duplicates: 0, skipped: 0, deliveryUncertain: 0 },
};
const agreed = { consentVersion: 2 };

let clock: ManualClock;
let found: WechatStateLoadResult;
let clear: () => void;
let poll: (signal: AbortSignal) => Promise<WechatPairingProgress>;
/** Each run of the reply loop: lets the test complete a cycle or end the loop with an error. */
let runs: { onCycle: (summary: WechatCycleSummary) => void; fail: (error: Error) => void }[];
let power: Emitter<{ resume: [] }>;
let runtime: WechatExperimentRuntime;
beforeEach(() => {
  clock = new ManualClock();
  found = { status: 'missing' };
  clear = () => {};
  poll = async () => ({ status: 'wait' });
  runs = [];
  power = new Emitter();
  runtime = new WechatExperimentRuntime({
    clock,
    stateStore: { load: async () => found, clear: () => clear() },
    pairing: {
      begin: async () => ({ qrCodeUrl: 'https://weixin.qq.com/q', expiresAt: 300_000 }),
      poll: (_, signal) => poll(signal),
      forget: () => {},
    },
    replies: {
      runFixedReplyLoop: (signal, onCycle) =>
        new Promise((resolve, reject) => {
          runs.push({ onCycle, fail: reject });
          signal.addEventListener('abort', () => resolve());
        }),
    },
    isModelReady: () => false,
    isStoreOpen: async () => found.status === 'ready',
    onResume: (listener) => power.on('resume', listener),
    log: { logInfo: () => {}, logError: () => {} },
  });
});

test('a connection that was locked at the start runs as soon as the secret store is open', async () => {
  found = { status: 'locked', reason: 'safe-storage-unavailable' };
  await runtime.initialize();
  clock.advance(60_000);
  await new Promise(setImmediate);
  expect([runtime.getStatus().state, runs.length]).toEqual(['locked', 0]);
  found = stored();
  clock.advance(60_000);
  await expect.poll(() => runtime.getStatus().state).toBe('connected');
  expect(runs).toHaveLength(1);
});

test('the start shows what is stored, and only a connection that was agreed to runs', async () => {
  const cases: [WechatStateLoadResult, object][] = [
    [{ status: 'missing' }, { state: 'disconnected' }],
    [
      { status: 'locked', reason: 'corrupt-state' },
      { state: 'locked', errorCode: 'STATE_LOCKED' },
    ],
    [{ status: 'locked', reason: 'safe-storage-unavailable' }, { errorCode: 'SAFE_STORAGE_UNAVAILABLE' }],
    [stored(1), { state: 'consent-required', consentVersion: 1, connectedAt: pairedAt }],
  ];
  for (const [result, status] of cases) {
    found = result;
    await runtime.initialize();
    expect(runtime.getStatus()).toMatchObject(status);
  }
  expect(runs).toEqual([]);
  expect(await runtime.beginPairing(agreed)).toMatchObject({ errorCode: 'ALREADY_CONNECTED' });
  found = stored();
  await runtime.initialize();
  expect(runtime.getStatus()).toMatchObject({ state: 'connected', connectedAt: pairedAt, modelReady: false });
  expect(runs).toHaveLength(1);
});

test('the channel outlives a network that goes and comes back, and sees it at once after a sleep', async () => {
  found = stored();
  await runtime.initialize();
  const lose = async () => {
    const { length } = runs;
    runs.at(-1)?.fail(new WechatTransportError('updates', 'network-error'));
    await expect.poll(() => runtime.getStatus()).toMatchObject({ state: 'error', errorCode: 'NETWORK_ERROR' });
    return length;
  };
  runs[0]?.onCycle(summary);
  for (const seconds of [5, 10, 20, 40, 80, 160, 300, 300]) {
    const count = await lose();
    clock.advance(seconds * 1000 - 1);
    await new Promise(setImmediate);
    expect(runs).toHaveLength(count);
    clock.advance(1);
    await expect.poll(() => runs).toHaveLength(count + 1);
  }
  const count = await lose();
  power.emit('resume');
  await expect.poll(() => runs).toHaveLength(count + 1);
  runs.at(-1)?.onCycle({ ...summary, received: 0 });
  const { errorCode, ...status } = runtime.getStatus();
  expect(status).toMatchObject({ state: 'connected', connectedAt: pairedAt, runTotals: { received: 1 } });
  expect(errorCode).toBeUndefined();

  runs.at(-1)?.fail(new WechatTransportError('updates', 'session-expired'));
  await expect.poll(() => runtime.getStatus()).toMatchObject({ state: 'error', errorCode: 'PROVIDER_UNAUTHORIZED' });
  clock.advance(3_600_000);
  power.emit('resume');
  await new Promise(setImmediate);
  expect(runs).toHaveLength(count + 1);
});

test('what could not be deleted is said, and can be stopped again', async () => {
  found = stored();
  await runtime.initialize();
  clear = () => {
    throw new WechatStateError('write-failed');
  };
  expect(await runtime.restartPairing(agreed)).toMatchObject({
    ...{ ok: false, errorCode: 'STOP_FAILED' },
    status: { state: 'error', connectedAt: pairedAt, errorCode: 'STOP_FAILED' },
  });
  clear = () => {};
  expect(await runtime.stopLocalConnection()).toMatchObject({ ok: true, status: { state: 'disconnected' } });
});

test('a pairing goes on until the phone has confirmed, or says why it is over', async () => {
  expect(await runtime.beginPairing({ consentVersion: 1 })).toMatchObject({
    ...{ errorCode: 'CONSENT_REQUIRED', status: { state: 'disconnected' } },
  });
  expect(await runtime.pollPairing()).toMatchObject({ errorCode: 'PAIRING_NOT_STARTED' });
  const cases: [WechatPairingProgress | Error, object][] = [
    [{ status: 'scaned' }, { ok: true, status: { state: 'pairing', pairingState: 'scanned' } }],
    [{ status: 'need_verifycode' }, { ok: true, status: { pairingState: 'verify-required' } }],
    [
      { status: 'stopped', reason: 'expired' },
      { errorCode: 'PAIRING_EXPIRED', status: { state: 'disconnected' } },
    ],
    [{ status: 'stopped', reason: 'already-connected' }, { errorCode: 'PAIRING_INCOMPLETE' }],
    [new WechatExperimentError('pairing-session-missing'), { status: { state: 'disconnected' } }],
    [new WechatExperimentError('pairing-incomplete'), { errorCode: 'PAIRING_INCOMPLETE', status: { state: 'error' } }],
    [{ status: 'connected' }, { ok: true, status: { state: 'connected' } }],
  ];
  for (const [progress, result] of cases) {
    await runtime.beginPairing(agreed);
    poll = async () => {
      if (progress instanceof Error) throw progress;
      return progress;
    };
    expect(await runtime.pollPairing()).toMatchObject(result);
  }
});

test('a code that the phone has scanned outlives a lost network, and another number than its own is asked for again', async () => {
  await runtime.beginPairing(agreed);
  const answers = [new WechatTransportError('pair-poll', 'http-error', { status: 504 }), 'need_verifycode'] as const;
  let asked = 0;
  poll = async () => {
    const answer = answers[asked++] ?? 'need_verifycode';
    if (typeof answer === 'string') return { status: answer };
    throw answer;
  };
  const polled = runtime.pollPairing();
  await expect.poll(() => runtime.getStatus()).toMatchObject({ state: 'pairing', errorCode: 'NETWORK_ERROR' });
  clock.advance(5000);
  expect(await polled).toMatchObject({ ok: true, status: { pairingState: 'verify-required' } });
  expect(runtime.getStatus().errorCode).toBeUndefined();
  expect(await runtime.pollPairing({ verifyCode: '12' })).toMatchObject({
    ...{ ok: false, errorCode: 'INVALID_VERIFY_CODE' },
    status: { state: 'pairing', pairingState: 'verify-required' },
  });
});

test('a new QR code ends the wait for the old one, and only one wait goes on', async () => {
  await runtime.beginPairing(agreed);
  poll = (signal) =>
    new Promise((_, reject) =>
      signal.addEventListener('abort', () => reject(new WechatTransportError('pair-poll', 'aborted'))),
    );
  const first = runtime.pollPairing();
  expect(await runtime.pollPairing()).toMatchObject({ errorCode: 'PAIRING_INCOMPLETE' });
  expect(await runtime.beginPairing(agreed)).toMatchObject({ ok: true, status: { state: 'pairing' } });
  expect(await first).toMatchObject({ errorCode: 'PAIRING_NOT_STARTED', status: { state: 'pairing' } });
});
