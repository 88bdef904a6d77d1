import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { Emitter } from '../shared/emitter.ts';
import { readLines } from '../shared/lines.ts';
import type { UtilityProcess, UtilityProcessEvents, UtilityProcesses } from './desktop.ts';

/** One that hangs would not notice that the application has ended. */
const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

/** What starts a program so that it sees no other files than these. */
export type Wall = (program: string[], files: string[]) => string[];

type ForkOptions = Parameters<UtilityProcesses['fork']>[2];

const maxMessageLength = 16 * 2 ** 20;
/** What a process does not fetch waits in our memory. */
const maxWaitingLength = 4 * maxMessageLength;

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

class ServiceProcess extends Emitter<UtilityProcessEvents> implements UtilityProcess {
  readonly #child: ChildProcess;
  readonly #channel: Socket;

  constructor(script: string, args: string[], options: ForkOptions, wall: Wall = (program) => program) {
    super();
    const { serviceName, cwd, env, execArgv = [] } = options;
    const { execPath } = process;
    const program = [execPath, `--title=${serviceName}`, ...execArgv, script, ...args];
    const [command = '', ...rest] = wall(program, [execPath, script, cwd]);
    this.#child = spawn(command, rest, {
      cwd,
      env,
      // Not Node's own channel: that throws where nobody can catch it when a child writes what is no message.
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    running.add(this.#child);
    this.#child.on('spawn', () => this.emit('spawn'));
    this.#child.on('error', (error) => this.emit('error', error));
    // By then all that it has said was heard.
    this.#child.on('close', (code) => {
      running.delete(this.#child);
      this.emit('exit', code ?? 1);
    });
    this.#channel = this.#child.stdio[3] as Socket;
    // It breaks when the process ends.
    this.#channel.on('error', () => {});
    readLines(this.#channel, (line) => this.emit('message', parse(line)), maxMessageLength);
  }

  get pid(): number | undefined {
    const { pid, exitCode, signalCode } = this.#child;
    return exitCode === null && signalCode === null ? pid : undefined;
  }

  postMessage(message: unknown): void {
    if (this.#channel.writableLength > maxWaitingLength) this.kill();
    // A child that has just ended cannot hear any more, and says so with its exit.
    else if (this.#channel.writable) this.#channel.write(`${JSON.stringify(message)}\n`);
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
