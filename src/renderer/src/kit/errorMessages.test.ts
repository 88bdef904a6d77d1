import { expect, test } from 'vitest';
import type { AppErrorPayload } from '../../../shared/errors.ts';
import { formatErrorMessage } from './errorMessages.ts';

test('an error is told with its details, in the language of the window', () => {
  const down: AppErrorPayload = { code: 'HTTP_SERVER_ERROR', params: { status: 503 }, detail: 'x' };
  const newer = { code: 'FROM_A_LATER_VERSION' } as unknown as AppErrorPayload;
  const told: [AppErrorPayload, zh: string, en: string][] = [
    [
      down,
      '暂时无法验证：厂商服务不可用（503），请稍后重试（x）',
      'Cannot verify right now: the provider service is unavailable (503). Try again later (x)',
    ],
    [{ code: 'HTTP_ERROR' }, '请求失败 ', 'Request failed ()'],
    [newer, '出现未知错误，请重试', 'An unknown error occurred — please retry'],
  ];
  for (const [error, zh, en] of told) {
    expect([formatErrorMessage(error, 'zh'), formatErrorMessage(error, 'en')]).toEqual([zh, en]);
  }
});
