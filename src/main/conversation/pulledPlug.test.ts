import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';

/** `PULLS=3000 npx vitest run pulledPlug` for a thorough run. */
const pulls = Number(process.env.PULLS ?? 8);
const chatter = join(import.meta.dirname, '../../../test/plug/chatter.ts');

test('whenever the plug is pulled, the next start has all that was stored', { timeout: pulls * 10_000 }, async () => {
  let folder = '';
  for (let pull = 0; pull < pulls; pull++) {
    // A new history now and then: a long one takes long to check.
    if (pull % 40 === 0) folder = temporaryFolder();
    const child = spawn(process.execPath, [chatter, folder, String(pull + 1)]);
    const ended = once(child, 'exit');
    let complaint = '';
    child.stderr.on('data', (chunk) => {
      complaint += chunk;
    });
    // Every fourth time the process may be killed while it starts.
    if (pull % 4 !== 3) await Promise.race([once(child.stdout, 'data'), ended]);
    setTimeout(() => child.kill('SIGKILL'), Math.random() * 250);
    expect([await ended, complaint]).toEqual([[null, 'SIGKILL'], '']);
  }
});
