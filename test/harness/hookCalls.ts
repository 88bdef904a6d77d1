import { execFile } from 'node:child_process';

export interface Hooks {
  [event: string]: { hooks: { type: string; command: string; timeout: number }[] }[];
}

/** Runs hooks as an agent does, for those that need an account to run. Returns what the user would see of it. */
export async function callHooks(
  hooks: Hooks,
  events: readonly string[],
  environment: Record<string, string | undefined>,
): Promise<string> {
  const seen: string[] = [];
  for (const hook_event_name of events) {
    for (const { command } of (hooks[hook_event_name] ?? []).flatMap((entry) => entry.hooks)) {
      const input = JSON.stringify({ hook_event_name, session_id: 'one', prompt: 'Where is the treasure?' });
      seen.push(
        await new Promise<string>((resolve) => {
          const program = execFile('bash', ['-c', command], { env: environment }, (error, output, complaints) =>
            resolve(`${error ? 'failed ' : ''}${output}${complaints}`),
          );
          // A hook that does not read its input can end before all is written.
          program.stdin?.on('error', () => {}).end(input);
        }),
      );
    }
  }
  return seen.join('');
}
