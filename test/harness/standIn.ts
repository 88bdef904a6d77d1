import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** A command that answers as the agent does, and runs wherever tests run, whatever lies on the search path. */
export function writeStandIn(folder: string, agent: 'codex' | 'dsh' | 'qwenwork'): string {
  const command = join(folder, agent);
  const program = join(import.meta.dirname, `../fakes/${agent}.js`);
  writeFileSync(command, `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`, { mode: 0o700 });
  return command;
}
