import { spawn } from 'node:child_process';
import { on } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { until } from './until.ts';

/** Starts a panel, a notification server and a login manager. Returns a function that gives them commands. */
export async function startSession(environment: Record<string, string>) {
  const program = spawn('gjs', [join(import.meta.dirname, '../fakes/session.js')], {
    env: environment,
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const answers = on(createInterface(program.stdout), 'line');
  await answers.next();
  return async (...order: unknown[]): Promise<void> => {
    // Repeated, since the pet's icon takes a moment to reach the panel.
    await until(`the session to ${order.join(' ')}`, async () => {
      program.stdin.write(`${JSON.stringify(order)}\n`);
      const { value } = await answers.next();
      return value?.[0] === 'done';
    });
  };
}
