import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PluginPackageFile } from './packageFormat.ts';

/** Takes a millisecond, so that the pet stays smooth meanwhile. */
const biteBytes = 256 * 1024;

/** SHA-256 of all of them in a row. */
export async function digestOf(...parts: readonly Uint8Array[]): Promise<string> {
  const digest = createHash('sha256');
  for (const part of parts) {
    for (let start = 0; start < part.length; start += biteBytes) {
      digest.update(part.subarray(start, start + biteBytes));
      await nextTurn();
    }
  }
  return digest.digest('hex');
}

export const compareCodeUnits = (a: string, b: string): -1 | 0 | 1 => (a < b ? -1 : a > b ? 1 : 0);

/** One digest for a whole package, whatever the order of its files. */
export async function pluginPackageDigest(files: readonly PluginPackageFile[]): Promise<string> {
  const inOrder = [...files].sort((a, b) => compareCodeUnits(a.path, b.path));
  return digestOf(
    ...inOrder.flatMap(({ path, bytes }) => {
      const name = Buffer.from(path);
      const sizes = Buffer.alloc(12);
      sizes.writeUInt32BE(name.length);
      sizes.writeBigUInt64BE(BigInt(bytes.length), 4);
      return [Buffer.concat([sizes, name]), bytes];
    }),
  );
}
