import type { WechatErrorCode } from '../../shared/errors.ts';
import { CodedError } from '../base/codedError.ts';
import type { SecretStorageReason } from '../base/secretStorage.ts';
import type { WechatOperation } from './ilinkAnswers.ts';

export type WechatStateReason = SecretStorageReason | 'corrupt-state' | 'write-failed';

/** The stored connection cannot be read or written. */
export class WechatStateError extends Error {
  override readonly name = 'WechatStateError';
  readonly reason: WechatStateReason;

  constructor(reason: WechatStateReason, cause?: unknown) {
    super(`微信实验状态错误：${reason}`, { cause });
    this.reason = reason;
  }
}

type WechatTransportCode =
  | 'invalid-base-url'
  | 'http-error'
  | 'invalid-response'
  | 'aborted'
  | 'network-error'
  | 'session-expired'
  | 'protocol-error';

/** A call to WeChat's bot service failed. */
export class WechatTransportError extends CodedError<WechatTransportCode> {
  override readonly name = 'WechatTransportError';
  readonly operation: WechatOperation;
  /** HTTP status of a failed request. */
  readonly status: number | undefined;
  /** Where an answer broke its schema. */
  readonly diagnosticCode: string | undefined;

  constructor(
    operation: WechatOperation,
    code: WechatTransportCode,
    details: { status?: number; diagnosticCode?: string; cause?: unknown } = {},
  ) {
    super(code, `微信运输层错误：${operation}/${code}`, details.cause);
    this.operation = operation;
    this.status = details.status;
    this.diagnosticCode = details.diagnosticCode;
  }
}

type WechatExperimentCode =
  'pairing-session-missing' | 'invalid-verify-code' | 'pairing-incomplete' | 'state-locked' | 'not-connected';

/** The request is not possible in the current state. */
export class WechatExperimentError extends CodedError<WechatExperimentCode> {
  override readonly name = 'WechatExperimentError';

  constructor(code: WechatExperimentCode) {
    super(code, `微信实验功能错误：${code}`);
  }
}

const experimentCodes: Readonly<Record<WechatExperimentCode, WechatErrorCode>> = {
  'invalid-verify-code': 'INVALID_VERIFY_CODE',
  'pairing-session-missing': 'PAIRING_EXPIRED',
  'pairing-incomplete': 'PAIRING_INCOMPLETE',
  'state-locked': 'STATE_LOCKED',
  'not-connected': 'UNKNOWN',
};

const transportCodes: Readonly<Record<WechatTransportCode, WechatErrorCode>> = {
  'session-expired': 'PROVIDER_UNAUTHORIZED',
  'network-error': 'NETWORK_ERROR',
  aborted: 'NETWORK_ERROR',
  'http-error': 'HTTP_ERROR',
  'invalid-response': 'PROTOCOL_RESPONSE_INVALID',
  'protocol-error': 'PROTOCOL_RET_ERROR',
  'invalid-base-url': 'PROTOCOL_ERROR',
};

export const stateErrorCode = (reason: WechatStateReason): WechatErrorCode =>
  reason === 'safe-storage-unavailable' ? 'SAFE_STORAGE_UNAVAILABLE' : 'STATE_LOCKED';

/** The code for which the settings have a text. Errors that pass by themselves count as network errors. */
export function mapWechatError(error: unknown): WechatErrorCode {
  if (error instanceof WechatExperimentError) return experimentCodes[error.code];
  if (error instanceof WechatStateError) return stateErrorCode(error.reason);
  if (!(error instanceof WechatTransportError)) return 'UNKNOWN';
  const { code, status = 0 } = error;
  if (status === 401 || status === 403) return 'PROVIDER_UNAUTHORIZED';
  return status === 408 || status === 429 || status >= 500 ? 'NETWORK_ERROR' : transportCodes[code];
}
