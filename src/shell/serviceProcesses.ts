import { type ChildProcess, spawn } from 'node:child_process';
import { Emitter } from '../shared/emitter.ts';
import type { UtilityProcess, UtilityProcessEvents, UtilityProcesses } from './desktop.ts';

/** One that hangs would not notice that the application has ended. */
const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

/** What starts a program so that it sees no other files than these. */
export type Wall = (program: string[], files: string[]) => string[];

type ForkOptions = Parameters<UtilityProcesses['fork']>[2];

class ServiceProcess extends Emitter<UtilityProcessEvents> implements UtilityProcess {
  readonly #child: ChildProcess;

  constructor(script: string, args: string[], options: ForkOptions, wall: Wall = (program) => program) {
    super();
    const { serviceName, cwd, env, execArgv = [] } = options;
    const { execPath } = process;
    const program = [execPath, `--title=${serviceName}`, ...execArgv, script, ...args];
    const [command = '', ...rest] = wall(program, [execPath, script, cwd]);
    this.#child = spawn(command, rest, {
      cwd,
      env,
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
    });
    running.add(this.#child);
    this.#child.on('spawn', () => this.emit('spawn'));
    this.#child.on('message', (message) => this.emit('message', message));
    this.#child.on('error', (error) => this.emit('error', error));
    this.#child.on('exit', (code) => {
      running.delete(this.#child);
      this.emit('exit', code ?? 1);
    });
  }

  get pid(): number | undefined {
    const { pid, exitCode, signalCode } = this.#child;
    return exitCode === null && signalCode === null ? pid : undefined;
  }

  postMessage(message: unknown): void {
    // A child that has just ended cannot hear any more, and says so with its exit.
    if (this.#child.connected) this.#child.send(message as object, () => {});
  }

  kill(): boolean {
    return this.#child.kill('SIGKILL');
  }
}

/** Node programs beside the application. They need no screen, so that every desktop without such a facility can use them. */
export const serviceProcessesBehind = (getWall: () => Wall | undefined): UtilityProcesses => ({
  fork: (script, args, options) => new ServiceProcess(script, args, options, getWall()),
});

export const serviceProcesses = serviceProcessesBehind(() => undefined);
