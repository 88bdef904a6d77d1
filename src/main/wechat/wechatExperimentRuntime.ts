import { type QRCodeToDataURLOptions, toDataURL } from 'qrcode';
import type { Clock } from '../../shared/clock.ts';
import { type Off, together } from '../../shared/emitter.ts';
import type { WechatErrorCode } from '../../shared/errors.ts';
import { wechatConsentVersion } from '../../shared/values.ts';
import type {
  WechatCycleSummary,
  WechatExperimentStatus,
  WechatPairingResult,
  WechatQrCode,
  WechatRunTotals,
} from '../../shared/wechat.ts';
import type { Log } from '../base/log.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import type { Port } from '../ports/table.ts';
import { mapWechatError, stateErrorCode, WechatTransportError } from './errors.ts';
import type { WechatPairing, WechatPairingProgress } from './pairing.ts';
import { rest } from './waiting.ts';
import type { WechatReplyService } from './wechatReplyService.ts';
import type { WechatStateStore } from './wechatStateStore.ts';

const firstRetryMs = 5_000;
const longestRetryMs = 300_000;
/** How often a connection that was locked at the start is tried again. */
const lateOpeningMs = 60_000;

/** Dark on light, as phones read it. */
const qrCodeLook: QRCodeToDataURLOptions = {
  type: 'image/png',
  errorCorrectionLevel: 'M',
  margin: 2,
  width: 260,
  color: { dark: '#23332eff', light: '#fffefaff' },
};

const pairingStates = { wait: 'awaiting-scan', scaned: 'scanned', need_verifycode: 'verify-required' } as const;

type Status = Omit<WechatExperimentStatus, 'modelReady'>;

export interface WechatExperimentRuntimeGiven {
  stateStore: Pick<WechatStateStore, 'load' | 'clear'>;
  pairing: Pick<WechatPairing, 'begin' | 'poll' | 'forget'>;
  replies: Pick<WechatReplyService, 'runFixedReplyLoop'>;
  isModelReady: () => boolean;
  /** Whether the system's secret store is open. Does not ask the user. */
  isStoreOpen: () => Promise<boolean>;
  clock: Clock;
  /** Called when the user comes back: the machine wakes up, or its screen is unlocked. */
  onResume: (listener: () => void) => Off;
  log: Log;
}

/** The WeChat channel as the settings window uses it: its status and its actions. */
export class WechatExperimentRuntime implements Port<'wechat'> {
  readonly #given: WechatExperimentRuntimeGiven;
  /** Actions that change the connection run one at a time. */
  readonly #actions = new SerialQueue();
  #status: Status = { state: 'disconnected', consentVersion: null };
  /** Cancels running pairing requests. */
  #pairingWork = new AbortController();
  #poll: Promise<unknown> | undefined;
  #loop: { stop: AbortController; ended: Promise<void> } | undefined;
  #stopTrying: Off = () => {};

  constructor(given: WechatExperimentRuntimeGiven) {
    this.#given = given;
  }

  async initialize(): Promise<void> {
    await this.#open();
    const { clock, onResume } = this.#given;
    this.#stopTrying = together(onResume(this.#openLate), clock.every(lateOpeningMs, this.#openLate));
  }

  /** The user may have opened the system's secret store since the start. */
  readonly #openLate = (): void => {
    const { state, errorCode } = this.#status;
    if (state !== 'locked' || errorCode !== 'SAFE_STORAGE_UNAVAILABLE') return;
    void this.#actions.run(async () => {
      if (this.#status.state !== 'locked' || !(await this.#given.isStoreOpen())) return;
      // Not after `shutdown`.
      if (!this.#pairingWork.signal.aborted) await this.#open();
    });
  };

  async #open(): Promise<void> {
    const loaded = await this.#given.stateStore.load();
    if (loaded.status === 'missing') return;
    if (loaded.status === 'locked') {
      this.#status = { state: 'locked', consentVersion: null, errorCode: stateErrorCode(loaded.reason) };
      return;
    }
    const { consentVersion, pairedAt } = loaded.state;
    if (consentVersion === wechatConsentVersion) this.#connect(pairedAt);
    else this.#status = { state: 'consent-required', consentVersion, connectedAt: pairedAt };
  }

  isAvailable(): boolean {
    return true;
  }

  getStatus(): WechatExperimentStatus {
    return { ...structuredClone(this.#status), modelReady: this.#given.isModelReady() };
  }

  beginPairing(request: { consentVersion: number }): Promise<WechatPairingResult<WechatQrCode>> {
    return this.#act((signal) => this.#begin(request, signal));
  }

  restartPairing(request: { consentVersion: number }): Promise<WechatPairingResult<WechatQrCode>> {
    return this.#act(async (signal) => {
      if (request.consentVersion !== wechatConsentVersion) return this.#refuse('CONSENT_REQUIRED');
      const stopped = await this.#stop();
      return stopped.ok ? this.#begin(request, signal) : stopped;
    });
  }

  async pollPairing({ verifyCode }: { verifyCode?: string } = {}): Promise<WechatPairingResult> {
    if (this.#status.state !== 'pairing') return this.#refuse('PAIRING_NOT_STARTED');
    if (this.#poll !== undefined) return this.#refuse('PAIRING_INCOMPLETE');
    const poll = this.#performPairingPoll(verifyCode, this.#pairingWork.signal);
    this.#poll = poll;
    try {
      return await poll;
    } finally {
      this.#poll = undefined;
    }
  }

  stopLocalConnection(): Promise<WechatPairingResult> {
    return this.#act(() => this.#stop());
  }

  /** The stored connection stays. Does not wait for queued actions, which may be waiting for the user. */
  async shutdown(): Promise<void> {
    this.#stopTrying();
    this.#pairingWork.abort();
    await this.#poll;
    await this.#endLoop();
  }

  /** Cancels running pairing requests, then runs the action when its turn comes. */
  #act<Result>(action: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    this.#pairingWork.abort();
    this.#pairingWork = new AbortController();
    const { signal } = this.#pairingWork;
    return this.#actions.run(async () => {
      await this.#poll;
      return action(signal);
    });
  }

  async #begin(
    { consentVersion }: { consentVersion: number },
    signal: AbortSignal,
  ): Promise<WechatPairingResult<WechatQrCode>> {
    const { state, errorCode = 'STATE_LOCKED' } = this.#status;
    if (consentVersion !== wechatConsentVersion) return this.#refuse('CONSENT_REQUIRED');
    if (state === 'connected' || state === 'consent-required') return this.#refuse('ALREADY_CONNECTED');
    if (state === 'locked') return this.#refuse(errorCode);
    const { pairing } = this.#given;
    await this.#endLoop();
    pairing.forget();
    try {
      const { qrCodeUrl, expiresAt } = await pairing.begin(signal);
      const qrImageDataUrl = await toDataURL(qrCodeUrl, qrCodeLook);
      this.#status = { state: 'pairing', consentVersion, pairingState: 'awaiting-scan', qrExpiresAt: expiresAt };
      return { ok: true, qrImageDataUrl, status: this.getStatus() };
    } catch (error) {
      return this.#fail(error, signal, { state: 'error', consentVersion });
    }
  }

  async #performPairingPoll(verifyCode: string | undefined, signal: AbortSignal): Promise<WechatPairingResult> {
    let progress: WechatPairingProgress;
    try {
      progress = await this.#askPhone(verifyCode, signal);
    } catch (error) {
      const isOver = mapWechatError(error) === 'PAIRING_EXPIRED';
      return this.#fail(error, signal, { state: isOver ? 'disconnected' : 'error', consentVersion: null });
    }
    if (progress.status === 'stopped') {
      const errorCode = progress.reason === 'expired' ? 'PAIRING_EXPIRED' : 'PAIRING_INCOMPLETE';
      this.#status = { state: 'disconnected', consentVersion: null, errorCode };
      return this.#refuse(errorCode);
    }
    if (progress.status === 'connected') this.#connect(new Date(this.#given.clock.now()).toISOString());
    else this.#status = { ...this.#status, errorCode: undefined, pairingState: pairingStates[progress.status] };
    // WeChat asks again when the number was wrong.
    if (verifyCode && progress.status === 'need_verifycode') return this.#refuse('INVALID_VERIFY_CODE');
    return { ok: true, status: this.getStatus() };
  }

  /** Retries while the network is down, since the QR code stays valid. */
  async #askPhone(verifyCode: string | undefined, signal: AbortSignal): Promise<WechatPairingProgress> {
    const { pairing, clock } = this.#given;
    while (true) {
      try {
        return await pairing.poll(verifyCode, signal);
      } catch (error) {
        if (signal.aborted || mapWechatError(error) !== 'NETWORK_ERROR') throw error;
        this.#status = { ...this.#status, errorCode: 'NETWORK_ERROR' };
        await rest(clock, firstRetryMs, signal);
      }
    }
  }

  async #stop(): Promise<WechatPairingResult> {
    const { pairing, stateStore, log } = this.#given;
    await this.#endLoop();
    pairing.forget();
    try {
      stateStore.clear();
    } catch (error) {
      log.logError('wechat.stopFailed', error);
      const { state, consentVersion, connectedAt } = this.#status;
      // The user sees that something is left and can stop it again.
      const left = state === 'locked' ? 'locked' : 'error';
      this.#status = { state: left, consentVersion, connectedAt, errorCode: 'STOP_FAILED' };
      return this.#refuse('STOP_FAILED');
    }
    this.#status = { state: 'disconnected', consentVersion: null };
    return { ok: true, status: this.getStatus() };
  }

  #connect(connectedAt: string): void {
    const startedAt = new Date(this.#given.clock.now()).toISOString();
    const runTotals = { ...nothingYet, startedAt };
    this.#status = { state: 'connected', consentVersion: wechatConsentVersion, connectedAt, runTotals };
    const stop = new AbortController();
    this.#loop = { stop, ended: this.#keepReplying(stop.signal) };
  }

  async #endLoop(): Promise<void> {
    const loop = this.#loop;
    this.#loop = undefined;
    loop?.stop.abort();
    await loop?.ended;
  }

  /** Retries after network errors. Any other error ends the channel. */
  async #keepReplying(signal: AbortSignal): Promise<void> {
    const { replies, clock, onResume, log } = this.#given;
    let retryMs = firstRetryMs;
    const count = (summary: WechatCycleSummary) => {
      retryMs = firstRetryMs;
      if (!signal.aborted) this.#count(summary);
    };
    while (!signal.aborted) {
      try {
        await replies.runFixedReplyLoop(signal, count);
      } catch (error) {
        if (this.#status.state === 'connected') log.logError('wechat.interrupted', error, describe(error));
        this.#status = { ...this.#status, state: 'error', ...describe(error) };
        if (this.#status.errorCode !== 'NETWORK_ERROR') return;
        const waitMs = retryMs;
        retryMs = Math.min(2 * retryMs, longestRetryMs);
        await rest(clock, waitMs, signal, (wake) =>
          onResume(() => {
            retryMs = firstRetryMs;
            wake();
          }),
        );
      }
    }
  }

  #count(summary: WechatCycleSummary): void {
    const { errorCode, diagnosticCode, ...status } = this.#status;
    this.#status = { ...status, state: 'connected' };
    if (summary.received === 0) return;
    const { runTotals } = status;
    const completedAt = new Date(this.#given.clock.now()).toISOString();
    this.#status.lastCycle = { ...summary, completedAt };
    if (runTotals) this.#status.runTotals = add(runTotals, summary);
  }

  #refuse(errorCode: WechatErrorCode): WechatPairingResult<never> {
    return { ok: false, errorCode, status: this.getStatus() };
  }

  /** After a cancellation the status belongs to the action that has taken over. */
  #fail(error: unknown, signal: AbortSignal, status: Status): WechatPairingResult<never> {
    if (signal.aborted) return this.#refuse('PAIRING_NOT_STARTED');
    this.#given.log.logError('wechat.pairingFailed', error, describe(error));
    this.#status = { ...status, ...describe(error) };
    return this.#refuse(mapWechatError(error));
  }
}

const nothingYet: WechatCycleSummary & Pick<WechatRunTotals, 'nonEmptyCycles'> = {
  ...{ received: 0, replied: 0, modelReplies: 0, guidanceReplies: 0 },
  ...{ duplicates: 0, skipped: 0, deliveryUncertain: 0, nonEmptyCycles: 0 },
};

function add(totals: WechatRunTotals, summary: WechatCycleSummary): WechatRunTotals {
  const counts = Object.entries(summary) as [keyof WechatCycleSummary, number][];
  const sums = Object.fromEntries(counts.map(([name, count]) => [name, totals[name] + count]));
  return { ...totals, ...sums, nonEmptyCycles: totals.nonEmptyCycles + 1 };
}

const describe = (error: unknown): Pick<WechatExperimentStatus, 'errorCode' | 'diagnosticCode'> => ({
  errorCode: mapWechatError(error),
  diagnosticCode: error instanceof WechatTransportError ? error.diagnosticCode : undefined,
});
