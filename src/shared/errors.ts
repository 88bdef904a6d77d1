/*
 * Gives failures a stable code and turns whatever was thrown into a plain record. Code that knows
 * the cause throws an AppError; a catch site passes what it caught to toErrorPayload, which reads
 * the payload of an AppError and wraps other values as CHAT_FAILED. Both ways run through the
 * AppError constructor, so the limit on the detail holds for both.
 */
import { messageOf } from './messageOf.ts';

/** Error codes that pages translate. */

export const appErrorCodes = [
  'PROVIDER_NOT_FOUND',
  'MISSING_API_KEY',
  'API_KEY_LOCKED',
  'NO_ACTIVE_PROVIDER',
  'INVALID_CHAT_REQUEST',
  'THINKING_MODEL_UNSUPPORTED',
  'CHAT_BUSY',
  'CONVERSATION_NOT_FOUND',
  'HISTORY_DISABLED',
  'HISTORY_LOCKED',
  'HISTORY_ENCRYPTION_UNAVAILABLE',
  'HISTORY_WRITE_FAILED',
  'HISTORY_DELETE_FAILED',
  'HISTORY_EXPORT_FAILED',
  'REMINDER_INVALID_REQUEST',
  'REMINDER_PROPOSAL_EXPIRED',
  'REMINDER_TIME_INVALID',
  'REMINDER_STORAGE_LOCKED',
  'REMINDER_NOT_FOUND',
  'REMINDER_REVISION_CONFLICT',
  'REMINDER_ENCRYPTION_UNAVAILABLE',
  'INVALID_BASE_URL',
  'INSECURE_BASE_URL',
  'HTTP_UNAUTHORIZED',
  'HTTP_NOT_FOUND',
  'HTTP_BAD_REQUEST',
  'HTTP_RATE_LIMITED',
  'HTTP_SERVER_ERROR',
  'HTTP_ERROR',
  'INVALID_API_RESPONSE',
  'INVALID_API_STRUCTURE',
  'CONNECT_TIMEOUT',
  'CONNECT_FAILED',
  'PROVIDER_RETURNED_ERROR',
  'STREAM_EVENT_TOO_LARGE',
  'FIRST_TOKEN_TIMEOUT',
  'IDLE_TIMEOUT',
  'TOTAL_TIMEOUT',
  'CHAT_FAILED',
  'REPLY_TOO_LONG',
  'EMPTY_REPLY',
  'UNKNOWN',
] as const;
export type AppErrorCode = (typeof appErrorCodes)[number];

/**
 * HTTP_ERROR and UNKNOWN also stand in appErrorCodes, so the bare string does not tell which list
 * a code belongs to.
 */
export const wechatErrorCodes = [
  'CONSENT_REQUIRED',
  'ALREADY_CONNECTED',
  'PAIRING_EXPIRED',
  'PAIRING_INCOMPLETE',
  'PAIRING_NOT_STARTED',
  'INVALID_VERIFY_CODE',
  'STATE_LOCKED',
  'SAFE_STORAGE_UNAVAILABLE',
  'NETWORK_ERROR',
  'PROVIDER_UNAUTHORIZED',
  'HTTP_ERROR',
  'PROTOCOL_RESPONSE_INVALID',
  'PROTOCOL_RET_ERROR',
  'PROTOCOL_ERROR',
  'STOP_FAILED',
  'UNKNOWN',
] as const;
export type WechatErrorCode = (typeof wechatErrorCodes)[number];

export const desktopArchiveErrorCodes = [
  'INVALID_SOURCE',
  'SOURCE_NOT_ON_DESKTOP',
  'TOO_MANY_ITEMS',
  'DESTINATION_UNAVAILABLE',
  'MOVE_FAILED',
] as const;
export type DesktopArchiveErrorCode = (typeof desktopArchiveErrorCodes)[number];

export interface AppErrorPayload {
  code: AppErrorCode;
  /** Values for the placeholders of the page's text. */
  params?: Record<string, string | number>;
  /** Technical details. Never contains an API key. */
  detail?: string;
}

/** Certificate errors can list thousands of host names. */
const maxDetailChars = 600;

export class AppError extends Error {
  override readonly name = 'AppError';
  readonly code: AppErrorCode;
  readonly params?: Record<string, string | number>;
  readonly detail?: string;

  constructor(code: AppErrorCode, params?: Record<string, string | number>, detail?: string) {
    // The code doubles as the message, so a log that prints only the message still shows which
    // error it was.
    super(code);
    this.code = code;
    if (params) this.params = params;
    // Keeps the first 600 characters. An empty detail is kept too, because only undefined counts
    // as absent.
    if (detail !== undefined) this.detail = detail.slice(0, maxDetailChars);
  }

  /**
   * Spreading undefined or false adds no key, so absent fields are missing from the record instead
   * of being undefined.
   */
  get payload(): AppErrorPayload {
    return {
      code: this.code,
      ...(this.params && { params: this.params }),
      ...(this.detail !== undefined && { detail: this.detail }),
    };
  }
}

export function toErrorPayload(value: unknown): AppErrorPayload {
  // An error that lost its class, for example through structured cloning, fails this check and
  // becomes CHAT_FAILED.
  if (value instanceof AppError) return value.payload;
  return new AppError('CHAT_FAILED', undefined, messageOf(value)).payload;
}
