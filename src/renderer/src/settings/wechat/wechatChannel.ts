import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import type { Clock } from '../../../../shared/clock.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { WechatErrorCode } from '../../../../shared/errors.ts';
import { wechatConsentVersion } from '../../../../shared/values.ts';
import type { WechatExperimentStatus, WechatPairingResult, WechatQrCode } from '../../../../shared/wechat.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';

const statusPollMs = 2000;
const pairingPollMs = 250;
const maxVerifyDigits = 12;

export type WechatApi = Pick<
  SettingsApi,
  | 'getWechatExperimentStatus'
  | 'beginWechatExperimentPairing'
  | 'restartWechatExperimentPairing'
  | 'pollWechatExperimentPairing'
  | 'stopWechatExperimentLocalConnection'
>;

interface WechatChannelState {
  /** The user has agreed to the notice. Not stored: asked again when the page is opened anew. */
  hasAgreed: boolean;
  qrImage: string | null;
  /** The typed part of the number that WeChat shows. */
  verifyCode: string;
  /** An action of the user runs. */
  isBusy: boolean;
  isWaitingForPhone: boolean;
  isAskingToPairAgain: boolean;
  /** Error of the last action. */
  errorCode: WechatErrorCode | null;
}

/** Pairs the pet with WeChat, follows the connection, and ends it. */
export class WechatChannel extends Live<WechatChannelState> {
  readonly status: MainValue<WechatExperimentStatus>;
  readonly #api: WechatApi;
  readonly #clock: Clock;
  #isOver = false;

  constructor(api: WechatApi, clock: Clock) {
    super({
      ...{ hasAgreed: false, qrImage: null, verifyCode: '', errorCode: null },
      ...{ isBusy: false, isWaitingForPhone: false, isAskingToPairAgain: false },
    });
    this.#api = api;
    this.#clock = clock;
    this.status = new MainValue(
      {
        ask: () => api.getWechatExperimentStatus(),
        // No polling while an action runs: its intermediate states are not to be shown.
        listen: (_, askAgain) => clock.every(statusPollMs, () => this.state.isBusy || askAgain()),
      },
      clock,
    );
  }

  start(): Off {
    this.#isOver = false;
    return together(
      this.status.follow(({ state }) => {
        if (state === 'connected' || state === 'disconnected') this.patch({ qrImage: null, verifyCode: '' });
      }),
      () => {
        this.#isOver = true;
      },
    );
  }

  readonly agree = (hasAgreed: boolean): void => this.patch({ hasAgreed, errorCode: null });

  readonly askToPairAgain = (isAskingToPairAgain: boolean): void => this.patch({ isAskingToPairAgain });

  /** Chinese input methods may type full-width digits. */
  readonly typeVerifyCode = (text: string): void =>
    this.patch({ verifyCode: text.normalize('NFKC').replace(/\D/g, '').slice(0, maxVerifyDigits) });

  /** Needs the user's consent, unless a pairing runs already: that had it, perhaps in an earlier window. */
  readonly pair = async (): Promise<void> => {
    if (!this.state.hasAgreed && this.status.state?.state !== 'pairing') {
      return this.patch({ errorCode: 'CONSENT_REQUIRED' });
    }
    await this.#showCode(this.#api.beginWechatExperimentPairing);
  };

  readonly pairAgain = (): Promise<void> => this.#showCode(this.#api.restartWechatExperimentPairing);

  readonly verify = (): Promise<void> => {
    this.patch({ errorCode: null });
    return this.#waitForPhone(this.state.verifyCode);
  };

  /** Resolves to true when the connection has ended. */
  readonly stop = async (): Promise<boolean> => {
    const answer = await this.#act(() => this.#api.stopWechatExperimentLocalConnection(), 'STOP_FAILED');
    if (answer) this.patch({ hasAgreed: false, isAskingToPairAgain: false });
    return answer !== undefined;
  };

  async #showCode(
    begin: (request: { consentVersion: typeof wechatConsentVersion }) => Promise<WechatPairingResult<WechatQrCode>>,
  ): Promise<void> {
    this.patch({ qrImage: null });
    const answer = await this.#act(() => begin({ consentVersion: wechatConsentVersion }), 'UNKNOWN');
    if (!answer) return;
    this.patch({ qrImage: answer.qrImageDataUrl, isAskingToPairAgain: false });
    void this.#waitForPhone();
  }

  /** Runs an action; undefined when it failed. */
  async #act<Detail>(
    action: () => Promise<WechatPairingResult<Detail>>,
    otherwise: WechatErrorCode,
  ): Promise<({ ok: true } & Detail) | undefined> {
    this.patch({ isBusy: true, errorCode: null });
    const answer = await this.#ask(action, otherwise);
    this.patch({ isBusy: false, errorCode: answer.ok ? null : answer.errorCode });
    return answer.ok ? answer : undefined;
  }

  /** Polls until the phone has confirmed, WeChat wants a number, or the pairing has failed. */
  async #waitForPhone(verifyCode?: string): Promise<void> {
    if (this.state.isWaitingForPhone) return;
    this.patch({ isWaitingForPhone: true });
    let request = verifyCode ? { verifyCode } : {};
    while (!this.#isOver) {
      const answer = await this.#ask(() => this.#api.pollWechatExperimentPairing(request), 'UNKNOWN');
      // When an action of the user has ended the pairing, that action shows its own error.
      if (!answer.ok && !this.state.isBusy) this.patch({ errorCode: answer.errorCode });
      if (!answer.ok || answer.status.state !== 'pairing' || answer.status.pairingState === 'verify-required') break;
      request = {};
      await new Promise<void>((resolve) => this.#clock.after(pairingPollMs, resolve));
    }
    this.patch({ isWaitingForPhone: false });
  }

  async #ask<Detail>(
    question: () => Promise<WechatPairingResult<Detail>>,
    otherwise: WechatErrorCode,
  ): Promise<WechatPairingResult<Detail> | { ok: false; errorCode: WechatErrorCode }> {
    try {
      const answer = await question();
      this.status.take(answer.status);
      return answer;
    } catch {
      return { ok: false, errorCode: otherwise };
    }
  }
}
