import type { ChildProcess } from 'node:child_process';
import spawn from 'cross-spawn';
import type { Off } from '../../shared/emitter.ts';
import { type Environment, userEnvironment } from './userEnvironment.ts';

/** Time between SIGTERM and SIGKILL. */
const graceMs = 500;
const isWindows = process.platform === 'win32';

export interface ToolStart {
  /** Added to the user's environment. */
  environment?: Environment;
  folder?: string;
}

export interface ToolRun extends ToolStart {
  timeLimitMs: number;
  /** For stdout and stderr together. */
  outputLimitBytes: number;
  signal?: AbortSignal;
}

interface Exit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

type Reason = 'not started' | 'failed' | 'too slow' | 'too much output' | 'cancelled';

/** Its message contains neither arguments nor output, which may be private. */
export class ToolError extends Error {
  override readonly name = 'ToolError';
  readonly reason: Reason;
  /** 'ENOENT' when there is no such tool. */
  readonly code: string | undefined;
  /** Set when the tool ended by itself. */
  readonly exit: Exit | undefined;
  readonly output: string;
  readonly complaints: string;

  constructor(reason: Reason, given: { code?: string; exit?: Exit; output?: string; complaints?: string } = {}) {
    super(`The tool: ${reason}`);
    this.reason = reason;
    this.code = given.code;
    this.exit = given.exit;
    this.output = given.output ?? '';
    this.complaints = given.complaints ?? '';
  }
}

/**
 * Starts other programs for one feature, always with a list of arguments and never through a shell. Where Windows needs
 * one, as for `code.cmd`, the arguments reach the tool as they are.
 */
export class OutsideTools {
  readonly #environment: Environment;
  readonly #running = new Map<ChildProcess, (reason: Reason) => void>();
  #isClosed = false;

  /** `switches`: variables that make our own executable run a script. Other programs must not inherit them. */
  constructor(given: { environment: Environment; switches?: readonly string[] }) {
    this.#environment = userEnvironment(given.environment, given.switches);
  }

  /** Resolves with stdout. Throws a `ToolError` unless the tool exits with 0 within the limits. */
  async run(command: string, given: readonly string[], options: ToolRun): Promise<string> {
    const { timeLimitMs, outputLimitBytes, signal } = options;
    if (this.#isClosed || signal?.aborted) throw new ToolError('cancelled');
    // A group of its own, so that what the tool has started ends with it.
    const tool = this.#spawn(command, given, options, { detached: !isWindows, stdio: ['ignore', 'pipe', 'pipe'] });
    const said = { output: [] as Buffer[], complaints: [] as Buffer[] };
    const text = (chunks: Buffer[]) => Buffer.concat(chunks).toString('utf8');
    let bytes = 0;
    let stopped: Reason | undefined;
    let kill: NodeJS.Timeout | undefined;

    const stop = (reason: Reason) => {
      if (stopped) return;
      stopped = reason;
      endGroup(tool, 'SIGTERM');
      kill = setTimeout(() => endGroup(tool, 'SIGKILL'), graceMs);
    };
    const listen = (name: keyof typeof said) => (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > outputLimitBytes) stop('too much output');
      else said[name].push(chunk);
    };
    tool.stdout?.on('data', listen('output'));
    tool.stderr?.on('data', listen('complaints'));
    const cancel = () => stop('cancelled');
    signal?.addEventListener('abort', cancel, { once: true });
    const slow = setTimeout(() => stop('too slow'), timeLimitMs);
    this.#running.set(tool, stop);
    try {
      const { exit, error } = await ended(tool);
      const answer = { output: text(said.output), complaints: text(said.complaints) };
      if (stopped) throw new ToolError(stopped, answer);
      if (error) throw new ToolError('not started', { code: error.code });
      if (exit?.code !== 0) throw new ToolError('failed', { ...answer, exit });
      return answer.output;
    } finally {
      clearTimeout(slow);
      clearTimeout(kill);
      tool.stdout?.destroy();
      tool.stderr?.destroy();
      if (stopped) endGroup(tool, 'SIGKILL');
      signal?.removeEventListener('abort', cancel);
      this.#running.delete(tool);
    }
  }

  /** Starts a program that outlives the pet. Resolves when it has started. */
  launch(command: string, given: readonly string[], options: ToolStart = {}): Promise<void> {
    const program = this.#spawn(command, given, options, { detached: true, stdio: 'ignore' });
    return new Promise((resolve, reject) => {
      program.on('error', (error: NodeJS.ErrnoException) => reject(new ToolError('not started', { code: error.code })));
      program.on('spawn', () => {
        program.unref();
        resolve();
      });
    });
  }

  /** Process groups of the running tools (on Windows their processes), to tell them from programs of the user. */
  get groups(): ReadonlySet<number> {
    return new Set([...this.#running.keys()].flatMap(({ pid }) => pid ?? []));
  }

  /** Ends all running tools and refuses new ones. Launched programs go on. */
  readonly close: Off = () => {
    this.#isClosed = true;
    for (const stop of this.#running.values()) stop('cancelled');
  };

  #spawn(
    command: string,
    given: readonly string[],
    { environment, folder }: ToolStart,
    options: { detached: boolean; stdio: 'ignore' | ('ignore' | 'pipe')[] },
  ): ChildProcess {
    return spawn(command, given, {
      ...options,
      cwd: folder,
      env: { ...this.#environment, ...environment },
      windowsHide: !options.detached,
    });
  }
}

/** A child that the tool left behind may keep its output open, so `close` is awaited only for a moment after `exit`. */
function ended(tool: ChildProcess): Promise<{ exit?: Exit; error?: NodeJS.ErrnoException }> {
  return new Promise((resolve) => {
    tool.on('error', (error) => resolve({ error }));
    tool.on('close', (code, signal) => resolve({ exit: { code, signal } }));
    tool.on('exit', (code, signal) => setTimeout(() => resolve({ exit: { code, signal } }), graceMs).unref());
  });
}

function endGroup(tool: ChildProcess, signal: NodeJS.Signals): void {
  if (tool.pid === undefined) return;
  try {
    if (isWindows) tool.kill(signal);
    else process.kill(-tool.pid, signal);
  } catch {
    // It has ended by itself.
  }
}
