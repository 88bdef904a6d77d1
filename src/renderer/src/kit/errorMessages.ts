import type { AppErrorCode, AppErrorPayload } from '../../../shared/errors.ts';
import { failures, failureText, isKnownFailure } from '../../../shared/i18n/failures.ts';
import type { Language } from '../../../shared/values.ts';

/** Texts for error codes, the same in every window. */

type Text = string | ((params: NonNullable<AppErrorPayload['params']>) => string);

const grouped = (value: string | number = 0): string => Number(value).toLocaleString('en');

const zh: Readonly<Record<AppErrorCode, Text>> = {
  PROVIDER_NOT_FOUND: '未找到该 Provider',
  MISSING_API_KEY: '请先填入 API Key 再测试',
  API_KEY_LOCKED: 'API Key 保存在系统的密钥库里，但密钥库没有打开。解锁后请再试一次。',
  NO_ACTIVE_PROVIDER: '还没有配置可用的模型，请在「设置」里填入 API Key 并选择当前模型。',
  INVALID_CHAT_REQUEST: ({ length, most }) =>
    most
      ? `这段话太长了：共 ${grouped(length)} 个字符，一条消息最多 ${grouped(most)} 个。请缩短后再发送。`
      : '对话参数不合法',
  THINKING_MODEL_UNSUPPORTED: ({ model }) =>
    `当前版本为保证响应速度，只支持已验证为非思考或可关闭思考的官方模型${model ? `：${model}` : ''}`,
  CHAT_BUSY: '已有对话正在回复，请稍候或先取消',
  CONVERSATION_NOT_FOUND: '未找到该对话',
  HISTORY_DISABLED: '本地聊天记录尚未启用',
  HISTORY_LOCKED: '本地聊天记录暂时无法解锁',
  HISTORY_ENCRYPTION_UNAVAILABLE: '系统安全存储不可用，无法启用加密聊天记录',
  HISTORY_WRITE_FAILED: '无法保存聊天记录，请检查磁盘空间和目录权限',
  HISTORY_DELETE_FAILED: '无法删除聊天记录，请重试',
  HISTORY_EXPORT_FAILED: '无法导出聊天记录，请重试',
  REMINDER_INVALID_REQUEST: '提醒内容或时间不合法，请检查后重试',
  REMINDER_PROPOSAL_EXPIRED: '这条提醒确认已过期，请重新输入',
  REMINDER_TIME_INVALID: '提醒时间无效，请重新选择',
  REMINDER_STORAGE_LOCKED: '本地提醒暂时无法解锁，已有数据不会被覆盖',
  REMINDER_NOT_FOUND: '未找到这条提醒',
  REMINDER_ENCRYPTION_UNAVAILABLE: '提醒需要加密保存，但这台电脑上没有打开的系统密钥库。请先安装或解锁它，再试一次。',
  REMINDER_REVISION_CONFLICT: '这条提醒已在别处修改，请刷新后重试',
  INVALID_BASE_URL: 'Base URL 格式不正确',
  INSECURE_BASE_URL: '出于安全，Base URL 必须是 https（本地调试可用 localhost）',
  HTTP_UNAUTHORIZED: 'API Key 无效或无权限，请检查是否复制完整、是否已在控制台启用',
  HTTP_NOT_FOUND: '接口地址或模型不存在，请检查 Base URL 与模型名',
  HTTP_BAD_REQUEST: '请求被拒绝，多为模型名不对或该模型未开通',
  HTTP_RATE_LIMITED: '暂时无法验证：请求过于频繁或额度/余额已用尽，请稍后再试',
  HTTP_SERVER_ERROR: ({ status = '' }) => `暂时无法验证：厂商服务不可用（${status}），请稍后重试`,
  HTTP_ERROR: ({ status = '' }) => `请求失败 ${status}`,
  INVALID_API_RESPONSE: '该地址返回的不是有效的 API 响应，请检查 Base URL 是否正确',
  INVALID_API_STRUCTURE: '响应结构不符合该 API 规范，请检查 Base URL / 模型名',
  CONNECT_TIMEOUT: '暂时无法验证：连接超时（20s）。检查网络，海外厂商可能需要代理。',
  CONNECT_FAILED: '连接失败',
  PROVIDER_RETURNED_ERROR: '模型服务返回错误',
  STREAM_EVENT_TOO_LARGE: '模型流响应事件过大，已停止接收',
  FIRST_TOKEN_TIMEOUT: '等待模型开始回复超时，请检查网络后重试',
  IDLE_TIMEOUT: '模型回复中断超时，请重试',
  TOTAL_TIMEOUT: '模型回复耗时过长，已停止本次请求',
  CHAT_FAILED: '对话出错，请重试',
  REPLY_TOO_LONG: '回复内容过长，已停止接收',
  EMPTY_REPLY: '模型没有返回内容，请重试',
  UNKNOWN: '出现未知错误，请重试',
};

const en: typeof zh = {
  PROVIDER_NOT_FOUND: 'Provider not found',
  MISSING_API_KEY: 'Please enter an API key before testing',
  API_KEY_LOCKED: "The API key lies in this system's secret store, which did not open. Unlock it and try again.",
  NO_ACTIVE_PROVIDER: 'No model configured yet. Open Settings, enter an API key, and select an active model.',
  INVALID_CHAT_REQUEST: ({ length, most }) =>
    most
      ? `This is too long: it has ${grouped(length)} characters, and a message can have ${grouped(most)}. Please shorten it.`
      : 'Invalid chat request',
  THINKING_MODEL_UNSUPPORTED: ({ model }) =>
    `This version only supports verified official models that do not reason or can disable reasoning${model ? `: ${model}` : ''}`,
  CHAT_BUSY: 'Another chat is already replying. Wait for it to finish or cancel it first.',
  CONVERSATION_NOT_FOUND: 'Conversation not found',
  HISTORY_DISABLED: 'Local chat history is not enabled',
  HISTORY_LOCKED: 'Local chat history cannot be unlocked right now',
  HISTORY_ENCRYPTION_UNAVAILABLE: 'Secure system storage is unavailable, so encrypted chat history cannot be enabled',
  HISTORY_WRITE_FAILED: 'Could not save chat history. Check your disk space and folder permissions.',
  HISTORY_DELETE_FAILED: 'Could not delete chat history. Please try again.',
  HISTORY_EXPORT_FAILED: 'Could not export chat history. Please try again.',
  REMINDER_INVALID_REQUEST: 'The reminder text or time is invalid. Check it and try again.',
  REMINDER_PROPOSAL_EXPIRED: 'This reminder proposal expired. Please enter it again.',
  REMINDER_TIME_INVALID: 'The reminder time is invalid. Please choose another time.',
  REMINDER_STORAGE_LOCKED: 'Local reminders cannot be unlocked right now. Existing data will not be overwritten.',
  REMINDER_NOT_FOUND: 'Reminder not found.',
  REMINDER_ENCRYPTION_UNAVAILABLE:
    'Reminders are kept encrypted, and this system has no secret store that is open. Install or unlock one, then try again.',
  REMINDER_REVISION_CONFLICT: 'This reminder changed somewhere else. Refresh and try again.',
  INVALID_BASE_URL: 'The Base URL is malformed',
  INSECURE_BASE_URL: 'For security, the Base URL must use https (localhost is allowed for local testing)',
  HTTP_UNAUTHORIZED:
    'Invalid API key or insufficient permission — check it was copied in full and enabled in the console',
  HTTP_NOT_FOUND: 'Endpoint or model not found — check the Base URL and model name',
  HTTP_BAD_REQUEST: 'Request rejected — usually a wrong model name or a model not enabled',
  HTTP_RATE_LIMITED: 'Cannot verify right now: too many requests, or your quota/balance is used up. Try again later',
  HTTP_SERVER_ERROR: ({ status = '' }) =>
    `Cannot verify right now: the provider service is unavailable (${status}). Try again later`,
  HTTP_ERROR: ({ status = '' }) => `Request failed (${status})`,
  INVALID_API_RESPONSE: 'This address did not return a valid API response — check the Base URL',
  INVALID_API_STRUCTURE: 'The response does not match the API schema — check the Base URL / model name',
  CONNECT_TIMEOUT: 'Cannot verify: connection timed out (20s). Check your network.',
  CONNECT_FAILED: 'Connection failed',
  PROVIDER_RETURNED_ERROR: 'The model service returned an error',
  STREAM_EVENT_TOO_LARGE: 'The model stream sent an oversized event; stopped receiving',
  FIRST_TOKEN_TIMEOUT: 'Timed out waiting for the model to start replying — check your network and retry',
  IDLE_TIMEOUT: 'The model reply stalled and timed out — please retry',
  TOTAL_TIMEOUT: 'The model reply took too long; this request was stopped',
  CHAT_FAILED: 'Something went wrong during the chat — please retry',
  REPLY_TOO_LONG: 'The reply got too long and was stopped',
  EMPTY_REPLY: 'The model returned no content — please retry',
  UNKNOWN: 'An unknown error occurred — please retry',
};

export const errorMessageTable: Readonly<Record<Language, typeof zh>> = { zh, en };

export function formatErrorMessage({ code, params = {}, detail }: AppErrorPayload, language: Language): string {
  const table = errorMessageTable[language];
  // Main may be newer than this page and know more codes.
  const text = table[code] ?? table.UNKNOWN;
  const message = typeof text === 'string' ? text : text(params);
  // An HTML page: a gateway answered in place of the provider.
  if (!detail || /^\s*</.test(detail)) return message;
  // The detail is one of our own messages, which says more than "unknown".
  if (code === 'UNKNOWN' && isKnownFailure(detail)) return failureText(detail, language);
  const reason = toldByProvider(detail) ?? failureText(detail, language);
  return language === 'zh' ? `${message}（${reason}）` : `${message} (${reason})`;
}

/** Providers answer with JSON; the user needs only the sentence under "message". */
function toldByProvider(detail: string): string | undefined {
  // A regular expression, because the JSON may be cut off, also in the middle of the message or of a letter in it.
  const [, sentence, end] = /^\s*[{[].*?"message"\s*:\s*"((?:[^"\\]|\\u[\da-fA-F]{4}|\\[^u])+)("?)/s.exec(detail) ?? [];
  try {
    return sentence && JSON.parse(`"${sentence}"`) + (end ? '' : '…');
  } catch {
    return undefined;
  }
}

/** Whether main rejected the call because its arguments are invalid. */
export const isRefusal = (reason: unknown): boolean =>
  reason instanceof Error && reason.message === failures.invalidArguments.said;

/** The text of an error that a call to main rejected with; empty when it has none. */
export function describeFailure(reason: unknown, language: Language): string {
  const message = reason instanceof Error ? reason.message : String(reason ?? '');
  // Node's own errors, like "EACCES: permission denied", get an introduction.
  const isTechnical = /^E[A-Z]+: /.test(message);
  return isTechnical
    ? formatErrorMessage({ code: 'UNKNOWN', detail: message }, language)
    : failureText(message, language);
}
