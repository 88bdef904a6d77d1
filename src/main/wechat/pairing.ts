import type { Clock } from '../../shared/clock.ts';
import { wechatConsentVersion } from '../../shared/values.ts';
import { normalizeWechatBaseUrl, wechatDefaultEndpoint } from './endpoint.ts';
import { WechatExperimentError } from './errors.ts';
import type { WechatIlinkTransport } from './ilinkTransport.ts';
import type { WechatStateStore } from './wechatStateStore.ts';

const wechatQrValidityMs = 300_000;

/** One QR code, from its making until it has been scanned or is of no use any more. */
interface WechatPairingSession {
  qrCode: string;
  /** The address that tells the state of this pairing. */
  baseUrl: string;
  expiresAt: number;
  consentedAt: string;
}

export type WechatPairingProgress =
  | { status: 'wait' | 'scaned' | 'need_verifycode' | 'connected' }
  | { status: 'stopped'; reason: 'expired' | 'verify-code-blocked' | 'already-connected' };

const stopReasons = {
  expired: 'expired',
  verify_code_blocked: 'verify-code-blocked',
  binded_redirect: 'already-connected',
} as const;

/** Connects the pet with the WeChat account that scans its QR code. */
export class WechatPairing {
  readonly #transport: WechatIlinkTransport;
  readonly #stateStore: WechatStateStore;
  readonly #clock: Pick<Clock, 'now'>;
  #session: WechatPairingSession | undefined;

  constructor(given: { transport: WechatIlinkTransport; stateStore: WechatStateStore; clock: Pick<Clock, 'now'> }) {
    this.#transport = given.transport;
    this.#stateStore = given.stateStore;
    this.#clock = given.clock;
  }

  /** Returns the content of the QR code and when it expires. The user has to agree before. */
  async begin(signal: AbortSignal): Promise<{ qrCodeUrl: string; expiresAt: number }> {
    // An unavailable secret store is better noticed now than after the phone has confirmed.
    await this.#stateStore.requireSafeStorage();
    const { qrCode, qrCodeUrl } = await this.#transport.startPairing(signal);
    const now = this.#clock.now();
    const expiresAt = now + wechatQrValidityMs;
    this.#session = { qrCode, baseUrl: wechatDefaultEndpoint, expiresAt, consentedAt: new Date(now).toISOString() };
    return { qrCodeUrl, expiresAt };
  }

  /** Long poll for the next step on the phone. */
  async poll(verifyCode: string | undefined, signal: AbortSignal): Promise<WechatPairingProgress> {
    const session = this.#session;
    if (!session || this.#clock.now() >= session.expiresAt) {
      this.forget();
      throw new WechatExperimentError('pairing-session-missing');
    }
    if (verifyCode !== undefined && !/^\d{1,12}$/.test(verifyCode)) {
      throw new WechatExperimentError('invalid-verify-code');
    }
    const answer = await this.#transport.pollPairing({ ...session, verifyCode, signal });
    switch (answer.status) {
      case 'wait':
      case 'scaned':
      case 'need_verifycode':
        return { status: answer.status };
      case 'scaned_but_redirect':
        session.baseUrl = requireTrusted(answer.redirectHost && `https://${answer.redirectHost}`);
        return { status: 'wait' };
      case 'confirmed':
        await this.#connect(session, answer);
        this.forget();
        return { status: 'connected' };
      default:
        this.forget();
        return { status: 'stopped', reason: stopReasons[answer.status] };
    }
  }

  forget(): void {
    this.#session = undefined;
  }

  async #connect(
    session: WechatPairingSession,
    answer: Awaited<ReturnType<WechatIlinkTransport['pollPairing']>>,
  ): Promise<void> {
    const { token, accountId, userId } = answer;
    if (!token || !accountId || !userId) throw new WechatExperimentError('pairing-incomplete');
    await this.#stateStore.save({
      schemaVersion: 1,
      accountId,
      userId,
      token,
      baseUrl: requireTrusted(answer.baseUrl?.trim() || session.baseUrl),
      syncCursor: '',
      recentMessageIds: [],
      // Messages carry the time of the service, from which this machine's may be far off.
      pairedAt: new Date(answer.time ?? this.#clock.now()).toISOString(),
      consentVersion: wechatConsentVersion,
      consentedAt: session.consentedAt,
    });
  }
}

function requireTrusted(address: string | undefined): string {
  const baseUrl = address && normalizeWechatBaseUrl(address);
  if (!baseUrl) throw new WechatExperimentError('pairing-incomplete');
  return baseUrl;
}
