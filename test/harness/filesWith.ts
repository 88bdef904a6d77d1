import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

/** Files below the folder that contain the word, in any of the usual encodings. */
export function filesWith(word: string, folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => {
    const path = join(folder, name);
    if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return false;
    const file = readFileSync(path);
    return (['utf8', 'utf16le'] as const).some((encoding) => file.includes(Buffer.from(word, encoding)));
  });
}
