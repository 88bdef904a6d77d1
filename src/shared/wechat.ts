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

export interface WechatFailure {
  ok: false;
  errorCode: WechatErrorCode;
  status: WechatExperimentStatus;
}

export type WechatActionResult = { ok: true; status: WechatExperimentStatus } | WechatFailure;

/** The QR code is a PNG as a data URL. */
export type WechatPairingStart = { ok: true; qrImageDataUrl: string; status: WechatExperimentStatus } | WechatFailure;
