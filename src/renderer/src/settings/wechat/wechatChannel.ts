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
  /** To the notice, for as long as the page is there. */
  hasAgreed: boolean;
  qrImage: string | null;
  /** What is typed of the number that WeChat shows. */
  verifyCode: string;
  /** Something that the user asked for is under way. */
  isBusy: boolean;
  isWaitingForPhone: boolean;
  isAskingToPairAgain: boolean;
  /** What came of the last action. */
  errorCode: WechatErrorCode | null;
}

/** How the settings pair the pet with WeChat, follow that connection, and end it. */
export class WechatChannel extends Live<WechatChannelState> {
  /** As main has it. */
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
        // What an action passes through on its way is none of its answers.
        listen: (_, askAgain) => clock.every(statusPollMs, () => this.state.isBusy || askAgain()),
      },
      clock,
    );
  }

  start(): Off {
    this.#isOver = false;
    return together(
      this.status.follow(({ state }) => {
        if (state === 'connected' || state === 'disconnected') this.#change({ qrImage: null, verifyCode: '' });
      }),
      () => {
        this.#isOver = true;
      },
    );
  }

  readonly agree = (hasAgreed: boolean): void => this.#change({ hasAgreed, errorCode: null });

  readonly askToPairAgain = (isAskingToPairAgain: boolean): void => this.#change({ isAskingToPairAgain });

  /** A keyboard for Chinese may send wide digits. */
  readonly typeVerifyCode = (text: string): void =>
    this.#change({ verifyCode: text.normalize('NFKC').replace(/\D/g, '').slice(0, maxVerifyDigits) });

  /** While a pairing is under way, the user has agreed to it, perhaps in an earlier window. */
  readonly pair = async (): Promise<void> => {
    if (!this.state.hasAgreed && this.status.state?.state !== 'pairing') {
      return this.#change({ errorCode: 'CONSENT_REQUIRED' });
    }
    await this.#showCode(this.#api.beginWechatExperimentPairing);
  };

  readonly pairAgain = (): Promise<void> => this.#showCode(this.#api.restartWechatExperimentPairing);

  readonly verify = (): Promise<void> => {
    this.#change({ errorCode: null });
    return this.#waitForPhone(this.state.verifyCode);
  };

  /** Whether the connection has ended. */
  readonly stop = async (): Promise<boolean> => {
    const answer = await this.#act(() => this.#api.stopWechatExperimentLocalConnection(), 'STOP_FAILED');
    if (answer) this.#change({ hasAgreed: false, isAskingToPairAgain: false });
    return answer !== undefined;
  };

  async #showCode(
    begin: (request: { consentVersion: typeof wechatConsentVersion }) => Promise<WechatPairingResult<WechatQrCode>>,
  ): Promise<void> {
    this.#change({ qrImage: null });
    const answer = await this.#act(() => begin({ consentVersion: wechatConsentVersion }), 'UNKNOWN');
    if (!answer) return;
    this.#change({ qrImage: answer.qrImageDataUrl, isAskingToPairAgain: false });
    void this.#waitForPhone();
  }

  /** Answers what came of it only when it went well. */
  async #act<Detail>(
    action: () => Promise<WechatPairingResult<Detail>>,
    otherwise: WechatErrorCode,
  ): Promise<({ ok: true } & Detail) | undefined> {
    this.#change({ isBusy: true, errorCode: null });
    const answer = await this.#ask(action, otherwise);
    this.#change({ isBusy: false, errorCode: answer.ok ? null : answer.errorCode });
    return answer.ok ? answer : undefined;
  }

  /** Asks until the phone has confirmed, wants a number, or nothing will come of it. */
  async #waitForPhone(verifyCode?: string): Promise<void> {
    if (this.state.isWaitingForPhone) return;
    this.#change({ isWaitingForPhone: true });
    let request = verifyCode ? { verifyCode } : {};
    while (!this.#isOver) {
      const answer = await this.#ask(() => this.#api.pollWechatExperimentPairing(request), 'UNKNOWN');
      // An action that has ended the wait tells by itself how it went.
      if (!answer.ok && !this.state.isBusy) this.#change({ errorCode: answer.errorCode });
      if (!answer.ok || answer.status.state !== 'pairing' || answer.status.pairingState === 'verify-required') break;
      request = {};
      await new Promise<void>((resolve) => this.#clock.after(pairingPollMs, resolve));
    }
    this.#change({ isWaitingForPhone: false });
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

  #change(part: Partial<WechatChannelState>): void {
    this.patch(part);
  }
}
