/*
 * Pins down which fields toErrorPayload puts into its record for an AppError and for a thrown
 * string.
 */
import { expect, test } from 'vitest';
import { AppError, toErrorPayload } from './errors.ts';

test('any thrown value becomes a plain record without empty fields', () => {
  // toStrictEqual also fails on keys that hold undefined, which toEqual would let pass.
  expect(toErrorPayload(new AppError('CHAT_BUSY'))).toStrictEqual({ code: 'CHAT_BUSY' });
  expect(toErrorPayload(new AppError('HTTP_ERROR', { status: 418 }, 'teapot'))).toStrictEqual({
    code: 'HTTP_ERROR',
    params: { status: 418 },
    detail: 'teapot',
  });
  expect(toErrorPayload('gone')).toStrictEqual({ code: 'CHAT_FAILED', detail: 'gone' });
});
