import { z } from 'zod';

/** The bytes, or none when the text is not exactly what encoding them gives. */
export function decodeBase64(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64');
  return bytes.length > 0 && bytes.toString('base64') === text ? bytes : undefined;
}

/** Stored bytes of at least one byte, as text of at most `maximum` characters. */
export const base64Text = (maximum: number) =>
  z
    .string()
    .min(4)
    .max(maximum)
    .refine((text) => decodeBase64(text) !== undefined, 'not canonical Base64');
