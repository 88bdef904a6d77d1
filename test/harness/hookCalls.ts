import { execFile } from 'node:child_process';

export interface Hooks {
  [event: string]: { hooks: { type: string; command: string; timeout: number }[] }[];
}

/** Runs hooks as agents do that need an account to work by themselves. Answers what their user would see of it. */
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
          // Who does not read is gone before all is said.
          program.stdin?.on('error', () => {}).end(input);
        }),
      );
    }
  }
  return seen.join('');
}
