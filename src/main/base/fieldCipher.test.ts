/*
 * Seals texts with a fixed key, then spoils the place, the field or the key and compares the
 * reason that the resulting error carries.
 */
import { expect, test } from 'vitest';
import { FieldCipher, FieldCipherError } from './fieldCipher.ts';

const open = (key: Uint8Array) => new FieldCipher(key, (reason) => new FieldCipherError('', reason));
const at = (place: string) => (version: number) => [place, version];
/**
 * Returns the result when nothing is thrown, so an unseal that wrongly succeeds fails the
 * comparison with its text.
 */
const reason = (run: () => unknown) => {
  try {
    return run();
  } catch (error) {
    return error instanceof FieldCipherError ? error.reason : error;
  }
};

test('a sealed text opens with its key, at its place and unchanged, else it says why not', () => {
  const cipher = open(new Uint8Array(32).fill(7));
  const text = '绒绒团 🌱';
  const [field, again] = [cipher.seal(text, at('a')), cipher.seal(text, at('a'))];
  expect(cipher.unseal(field, at('a'))).toBe(text);
  expect(cipher.unseal(cipher.seal('', at('a')), at('a'))).toBe('');
  expect(again.iv).not.toEqual(field.iv);
  expect(again.ciphertext).not.toEqual(field.ciphertext);
  expect(reason(() => cipher.unseal(field, at('b')))).toBe('decrypt-failed');
  expect(reason(() => cipher.unseal({ ...field, tag: again.tag }, at('a')))).toBe('decrypt-failed');
  // The 16-byte tag is no valid 12-byte iv either, so this also fixes the order: the version is
  // checked before the lengths.
  expect(reason(() => cipher.unseal({ ...field, cryptoVersion: 2, iv: field.tag }, at('a')))).toBe(
    'unsupported-version',
  );
  expect(reason(() => cipher.unseal({ ...field, iv: field.iv.subarray(1) }, at('a')))).toBe('invalid-payload');
  expect(reason(() => open(new Uint8Array(32)).unseal(field, at('a')))).toBe('decrypt-failed');
  expect(reason(() => open(new Uint8Array(31)))).toBe('invalid-key');
  // From here on the flag set by destroy stops both calls before they use the key, which is now
  // all zeros.
  cipher.destroy();
  expect([reason(() => cipher.seal(text, at('a'))), reason(() => cipher.unseal(field, at('a')))]).toEqual([
    'invalid-key',
    'invalid-key',
  ]);
});
