import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** Creates a folder that is removed after the running test, or after all of them with `until: afterAll`. */
export function temporaryFolder({
  beginning = 'vantrel-',
  until = onTestFinished,
}: {
  /** Start of its name, for paths that need quoting in a command. */
  beginning?: string;
  until?: (remove: () => void) => void;
} = {}): string {
  const folder = mkdtempSync(join(tmpdir(), beginning));
  // A program that was ended may still be writing.
  until(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  return folder;
}
