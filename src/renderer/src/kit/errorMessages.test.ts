import { expect, test } from 'vitest';
import type { AppErrorPayload } from '../../../shared/errors.ts';
import { describeFailure, formatErrorMessage } from './errorMessages.ts';

test('an error is told with its details, in the language of the window', () => {
  const down: AppErrorPayload = { code: 'HTTP_SERVER_ERROR', params: { status: 503 }, detail: 'x' };
  const newer = { code: 'FROM_A_LATER_VERSION' } as unknown as AppErrorPayload;
  const told: [AppErrorPayload, zh: string, en: string][] = [
    [
      down,
      '暂时无法验证：厂商服务不可用（503），请稍后重试（x）',
      'Cannot verify right now: the provider service is unavailable (503). Try again later (x)',
    ],
    [
      // A provider's JSON, cut off after 200 characters.
      { code: 'HTTP_BAD_REQUEST', detail: '{"error":{"type":"x","message":"No \\"y\\" here","param' },
      '请求被拒绝，多为模型名不对或该模型未开通（No "y" here）',
      'Request rejected — usually a wrong model name or a model not enabled (No "y" here)',
    ],
    [
      { code: 'HTTP_NOT_FOUND', detail: '{\n  "error": {\n    "message": "No \\u6a21\\u57' },
      '接口地址或模型不存在，请检查 Base URL 与模型名（No 模…）',
      'Endpoint or model not found — check the Base URL and model name (No 模…)',
    ],
    [
      { code: 'UNKNOWN', detail: '系统安全存储不可用，无法安全保存 API Key' },
      '系统安全存储不可用，无法安全保存 API Key',
      'The secure storage of this system is unavailable, so the API key cannot be saved safely',
    ],
    [{ code: 'HTTP_ERROR' }, '请求失败 ', 'Request failed ()'],
    [{ code: 'HTTP_ERROR', detail: '\n<html><title>502 Bad Gate' }, '请求失败 ', 'Request failed ()'],
    [newer, '出现未知错误，请重试', 'An unknown error occurred — please retry'],
  ];
  for (const [error, zh, en] of told) {
    expect([formatErrorMessage(error, 'zh'), formatErrorMessage(error, 'en')]).toEqual([zh, en]);
  }
});

test('what main refuses is told in the language of the window', () => {
  const failure = new Error('保存配置失败，请检查磁盘空间和目录权限');
  expect(describeFailure(failure, 'zh')).toBe(failure.message);
  expect(describeFailure(failure, 'en')).toBe(
    'Could not save the settings. Check your disk space and folder permissions.',
  );
  expect(describeFailure(new Error('xdg-open is missing'), 'zh')).toBe('xdg-open is missing');
  expect(describeFailure(undefined, 'en')).toBe('');
});
