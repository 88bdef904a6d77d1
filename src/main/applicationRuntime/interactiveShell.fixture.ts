import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ShellKind } from './shellHook.ts';

/** Ends all programs with this home, also those that are stopped and would otherwise stay for good. */
export function endAllOf(home: string): void {
  for (const id of readdirSync('/proc')) {
    try {
      const variables = readFileSync(`/proc/${id}/environ`, 'utf8').split('\0');
      if (variables.includes(`HOME=${home}`)) process.kill(Number(id), 'SIGKILL');
    } catch {
      // No program, or one that is not ours.
    }
  }
}

/** Types into a new interactive shell and resolves to its output. fish needs a terminal for that. */
export async function typeInto(kind: ShellKind, home: string, lines: readonly string[]): Promise<string> {
  // Without this folder fish reads all manuals of the machine, for minutes and after its end.
  mkdirSync(join(home, '.local/share/fish/generated_completions'), { recursive: true });
  const command = kind === 'fish' ? 'script -qec fish /dev/null' : `${kind} -i`;
  const shell = spawn('sh', ['-c', `exec ${command} 2>&1`], {
    cwd: home,
    env: { HOME: home, PATH: process.env.PATH, TERM: 'dumb', SHELL: '/bin/sh' },
  });
  let said = '';
  shell.stdout.on('data', (text) => (said += text));
  shell.stdin.end(`${lines.join('\n')}\n`);
  await new Promise((resolve) => shell.on('close', resolve));
  return said;
}
