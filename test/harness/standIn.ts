import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Writes a command that runs the stand-in for an agent on this Node, whatever the PATH is. Returns its path. */
export function writeStandIn(folder: string, agent: 'codex' | 'dsh' | 'qwenwork'): string {
  const command = join(folder, agent);
  const program = join(import.meta.dirname, `../fakes/${agent}.js`);
  writeFileSync(command, `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`, { mode: 0o700 });
  return command;
}
