import { z } from 'zod';

/** Returns undefined for text that is not canonical Base64. */
export function decodeBase64(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64');
  return bytes.length > 0 && bytes.toString('base64') === text ? bytes : undefined;
}

/** Accepts non-empty canonical Base64 of at most `maximum` characters. */
export const base64Text = (maximum: number) =>
  z
    .string()
    .min(4)
    .max(maximum)
    .refine((text) => decodeBase64(text) !== undefined, 'not canonical Base64');
