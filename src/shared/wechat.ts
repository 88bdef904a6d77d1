/** The WeChat channel, as the settings window sees it. */

import type { WechatErrorCode } from './errors.ts';

export interface WechatCycleSummary {
  received: number;
  replied: number;
  modelReplies: number;
  guidanceReplies: number;
  duplicates: number;
  skipped: number;
  /** Sent, but nobody knows whether it arrived. */
  deliveryUncertain: number;
}

export interface WechatRunTotals extends WechatCycleSummary {
  nonEmptyCycles: number;
  startedAt: string;
}

export interface WechatExperimentStatus {
  state: 'disconnected' | 'locked' | 'consent-required' | 'pairing' | 'connected' | 'error';
  consentVersion: number | null;
  /** Whether there is a model that can answer. */
  modelReady: boolean;
  pairingState?: 'awaiting-scan' | 'scanned' | 'verify-required';
  /** Milliseconds since the epoch. */
  qrExpiresAt?: number;
  connectedAt?: string;
  runTotals?: WechatRunTotals;
  lastCycle?: WechatCycleSummary & { completedAt: string };
  errorCode?: WechatErrorCode;
  diagnosticCode?: string;
}

/** What came of a request; `Detail` is there when it went well. */
export type WechatPairingResult<Detail = unknown> =
  | ({ ok: true; status: WechatExperimentStatus } & Detail)
  | { ok: false; errorCode: WechatErrorCode; status: WechatExperimentStatus };

export interface WechatQrCode {
  /** A PNG picture. */
  qrImageDataUrl: string;
}
