import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/**
 * For tests: a new folder, which goes when the running test is over and everything in it has ended. Tests that share one
 * keep it `until: afterAll`.
 */
export function temporaryFolder({
  beginning = 'vantrel-',
  until = onTestFinished,
}: {
  /** Of its name, for a place that is hard to write in a command. */
  beginning?: string;
  until?: (remove: () => void) => void;
} = {}): string {
  const folder = mkdtempSync(join(tmpdir(), beginning));
  // A program that was ended may still be writing.
  until(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  return folder;
}
