/** Types of the WeChat connection, as the settings get them. */

import type { WechatErrorCode } from './errors.ts';

export interface WechatCycleSummary {
  received: number;
  replied: number;
  modelReplies: number;
  guidanceReplies: number;
  duplicates: number;
  skipped: number;
  /** Sent without a confirmation that they arrived. */
  deliveryUncertain: number;
}

export interface WechatRunTotals extends WechatCycleSummary {
  nonEmptyCycles: number;
  startedAt: string;
}

export interface WechatExperimentStatus {
  state: 'disconnected' | 'locked' | 'consent-required' | 'pairing' | 'connected' | 'error';
  consentVersion: number | null;
  /** Whether a model is configured that can answer. */
  modelReady: boolean;
  pairingState?: 'awaiting-scan' | 'scanned' | 'verify-required';
  qrExpiresAt?: number;
  connectedAt?: string;
  runTotals?: WechatRunTotals;
  lastCycle?: WechatCycleSummary & { completedAt: string };
  errorCode?: WechatErrorCode;
  diagnosticCode?: string;
}

/** The answer to a request. `Detail` is only present on success. */
export type WechatPairingResult<Detail = unknown> =
  | ({ ok: true; status: WechatExperimentStatus } & Detail)
  | { ok: false; errorCode: WechatErrorCode; status: WechatExperimentStatus };

export interface WechatQrCode {
  /** A PNG as a data URL. */
  qrImageDataUrl: string;
}
