import { join } from 'node:path';
import { readRealFile } from '../base/realFile.ts';

/** The version of an application on macOS. None for anything else that lies there. */
export function readBundleShortVersion(appPath: string): string | null {
  try {
    const text = readRealFile(join(appPath, 'Contents/Info.plist'), 1_048_576)?.toString('utf8') ?? '';
    return /<key>CFBundleShortVersionString<\/key>\s*<string>([^<]{1,80})<\/string>/.exec(text)?.[1] ?? null;
  } catch {
    return null;
  }
}
