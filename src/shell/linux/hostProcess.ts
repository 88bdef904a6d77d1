import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { readLines } from '../../shared/lines.ts';
import type { HostCalls, MainCalls } from '../linux-host/protocol.ts';
import { Wire } from '../linux-host/wire.ts';
import { lastingTrouble } from './hostTrouble.ts';

const minute = 60_000;
const deathsInAMinute = 3;
const longestComplaint = 4000;

export interface HostProcessOptions {
  /** The folder of the host program. */
  programFolder: string;
  /** The folder of the built pages. */
  pages: string;
  /** Also of the programs that the host opens for the user. */
  environment: NodeJS.ProcessEnv;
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

  #start(): [ChildProcess, Wire<HostCalls, MainCalls>] {
    const { programFolder, pages, environment, calls } = this.#options;
    const child = spawn('gjs', ['-m', `${programFolder}/index.js`, programFolder, pages], {
      // A group of its own: Ctrl+C must reach main alone, which then ends in order. The closed pipe ends the host.
      detached: true,
      env: environment,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe'],
    });
    const pipe = child.stdio[3] as Socket;
    // What belongs together arrives together, however busy this process is.
    const write = (line: string): void => {
      if (!pipe.writableCorked) {
        pipe.cork();
        process.nextTick(() => pipe.uncork());
      }
      pipe.write(line);
    };
    const wire = new Wire<HostCalls, MainCalls>(calls, write);
    pipe.on('error', () => {});
    readLines(pipe, (line) => wire.receive(line));

    let complaints = '';
    child.stderr?.on('data', (text) => (complaints = `${complaints}${text}`.slice(-longestComplaint)));
    let started = false;
    pipe.once('data', () => {
      started = true;
      // A host that cannot start has its reasons told in a better way. One that works may complain for itself.
      child.stderr?.pipe(process.stderr);
    });
    child.on('exit', (code) => started && this.#died(wire, code, complaints));
    // Its last words may come after its end, and matter only when it never began.
    let error: NodeJS.ErrnoException | undefined;
    child.on('error', (reason) => (error = reason));
    child.on('close', (code) => started || this.#died(wire, error?.code ?? code, complaints));
    return [child, wire];
  }

  #died(wire: Wire<HostCalls, MainCalls>, code: number | string | null, complaints: string): void {
    wire.close('The desktop host has ended');
    const now = Date.now();
    this.#deaths = [...this.#deaths.filter((death) => now - death < minute), now];
    const trouble =
      lastingTrouble(code, complaints) ??
      (this.#deaths.length >= deathsInAMinute &&
        `The desktop under the pet has ended three times within a minute. Its last words:\n${complaints}`);
    if (trouble) this.#options.failed(trouble);
    else {
      [this.#child, this.#wire] = this.#start();
      this.#options.restarted();
    }
  }
}
