import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PluginPackageFile } from './packageFormat.ts';

/** Takes about a millisecond, so that the pet moves smoothly meanwhile. */
const chunkBytes = 256 * 1024;

/** SHA-256 of all parts, one after the other. */
export async function digestOf(...parts: readonly Uint8Array[]): Promise<string> {
  const digest = createHash('sha256');
  for (const part of parts) {
    for (let start = 0; start < part.length; start += chunkBytes) {
      digest.update(part.subarray(start, start + chunkBytes));
      await nextTurn();
    }
  }
  return digest.digest('hex');
}

export const compareCodeUnits = (a: string, b: string): -1 | 0 | 1 => (a < b ? -1 : a > b ? 1 : 0);

/** One digest for a whole package. The order of the files makes no difference. */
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
