import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { Emitter } from '../shared/emitter.ts';
import { readLines } from '../shared/lines.ts';
import type { UtilityProcess, UtilityProcessEvents, UtilityProcesses } from './desktop.ts';

/** Killed when the application exits: a process that hangs would not notice. */
const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

/** Turns a command line into one that runs it in a sandbox, where only these files and the system can be read. */
export type Wall = (program: string[], files: string[]) => string[];

type ForkOptions = Parameters<UtilityProcesses['fork']>[2];

const maxMessageLength = 16 * 2 ** 20;
/** Messages that a process does not read pile up in our memory: with more than this it is killed. */
const maxWaitingLength = 4 * maxMessageLength;

/**
 * Values that a process may send within a second. Reading takes its time for each: sixteen megabytes of empty records, or
 * many smaller messages, would stop the pet.
 */
const maxValues = 100_000;

function countValues(line: string): number {
  const beginnings = /[[{,]/g;
  let count = 0;
  while (count < maxValues && beginnings.test(line)) count++;
  return count;
}

class ServiceProcess extends Emitter<UtilityProcessEvents> implements UtilityProcess {
  readonly #child: ChildProcess;
  readonly #channel: Socket;
  #received = { since: 0, values: 0 };

  constructor(script: string, args: string[], options: ForkOptions, wall: Wall = (program) => program) {
    super();
    const { serviceName, cwd, env, execArgv = [] } = options;
    const { execPath } = process;
    const program = [execPath, `--title=${serviceName}`, ...execArgv, script, ...args];
    const [command = '', ...rest] = wall(program, [execPath, script, cwd]);
    this.#child = spawn(command, rest, {
      cwd,
      env,
      // Not Node's own 'ipc' channel: when a child writes something malformed there, it throws where nobody can catch it.
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    running.add(this.#child);
    this.#child.on('spawn', () => this.emit('spawn'));
    this.#child.on('error', (error) => this.emit('error', error));
    // Not 'exit', which may come before its last messages are read.
    this.#child.on('close', (code) => {
      running.delete(this.#child);
      this.emit('exit', code ?? 1);
    });
    this.#channel = this.#child.stdio[3] as Socket;
    // The pipe breaks when the process ends.
    this.#channel.on('error', () => {});
    readLines(this.#channel, (line) => this.emit('message', this.#read(line)), maxMessageLength);
  }

  get pid(): number | undefined {
    const { pid, exitCode, signalCode } = this.#child;
    return exitCode === null && signalCode === null ? pid : undefined;
  }

  postMessage(message: unknown): void {
    if (this.#channel.writableLength > maxWaitingLength) this.kill();
    // A process that has just ended gets nothing more. The caller learns of it by 'exit'.
    else if (this.#channel.writable) this.#channel.write(`${JSON.stringify(message)}\n`);
  }

  /** Undefined for what is no JSON, or too much of it. */
  #read(line: string): unknown {
    const now = performance.now();
    if (now - this.#received.since >= 1000) this.#received = { since: now, values: 0 };
    this.#received.values += countValues(line);
    if (this.#received.values >= maxValues) return undefined;
    try {
      return JSON.parse(line);
    } catch {
      return undefined;
    }
  }

  kill(): boolean {
    return this.#child.kill('SIGKILL');
  }
}

/** `getWall` is called for each process: whether there can be a sandbox is known only after the start. */
export const serviceProcessesBehind = (getWall: () => Wall | undefined): UtilityProcesses => ({
  fork: (script, args, options) => new ServiceProcess(script, args, options, getWall()),
});

export const serviceProcesses = serviceProcessesBehind(() => undefined);
