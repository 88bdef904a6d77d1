import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** A command that answers as Codex does, and runs wherever tests run, whatever lies on the search path. */
export function writeCodexStandIn(folder: string): string {
  const command = join(folder, 'codex');
  const program = join(import.meta.dirname, '../fakes/codex.js');
  writeFileSync(command, `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`, { mode: 0o700 });
  return command;
}
