import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import type { HostCalls, MainCalls } from '../linux-host/protocol.ts';
import { Wire } from '../linux-host/wire.ts';

const minute = 60_000;
const deathsInAMinute = 3;
/** The exit code of a host that finds no screen. */
const noDisplay = 3;

export interface HostProcessOptions {
  /** The folder of the host program. */
  programFolder: string;
  /** The folder of the built pages. */
  pages: string;
  calls: MainCalls;
  /** A new host has taken the place of a dead one and knows nothing yet. */
  restarted(): void;
  /** There is no host and there will be none. */
  failed(reason: string): void;
}

/** The desktop host, started again when it dies. */
export class HostProcess {
  readonly #options: HostProcessOptions;
  #child: ChildProcess;
  #wire: Wire<HostCalls, MainCalls>;
  #deaths: number[] = [];
  #stopped = false;

  constructor(options: HostProcessOptions) {
    this.#options = options;
    [this.#child, this.#wire] = this.#start();
  }

  get tell(): Wire<HostCalls, MainCalls>['tell'] {
    return this.#wire.tell.bind(this.#wire);
  }

  get ask(): Wire<HostCalls, MainCalls>['ask'] {
    return this.#wire.ask.bind(this.#wire);
  }

  stop(): void {
    this.#stopped = true;
    this.#child.kill();
  }

  #start(): [ChildProcess, Wire<HostCalls, MainCalls>] {
    const { programFolder, pages, calls } = this.#options;
    const child = spawn('gjs', ['-m', `${programFolder}/index.js`, programFolder, pages], {
      // A group of its own: Ctrl+C must reach main alone, which then ends in order. The closed pipe ends the host.
      detached: true,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe'],
    });
    const pipe = child.stdio[3] as Socket;
    const wire = new Wire<HostCalls, MainCalls>(calls, (line) => pipe.write(line));
    createInterface(pipe).on('line', (line) => wire.receive(line));
    pipe.on('error', () => {});
    let complaints = '';
    child.stderr?.on('data', (text) => {
      complaints = (complaints + text).slice(-4000);
      process.stderr.write(text);
    });
    child.on('error', (error) => this.#options.failed(String(error)));
    child.on('exit', (code) => this.#died(wire, code, complaints));
    return [child, wire];
  }

  #died(wire: Wire<HostCalls, MainCalls>, code: number | null, complaints: string): void {
    wire.close('the desktop host has ended');
    if (this.#stopped) return;
    const now = Date.now();
    this.#deaths = [...this.#deaths.filter((death) => now - death < minute), now];
    if (this.#deaths.length >= deathsInAMinute || code === noDisplay) {
      this.#options.failed(complaints);
    } else {
      [this.#child, this.#wire] = this.#start();
      this.#options.restarted();
    }
  }
}
