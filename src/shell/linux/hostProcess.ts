import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { readLines } from '../../shared/lines.ts';
import type { HostCalls, MainCalls } from '../linux-host/protocol.ts';
import { Wire } from '../linux-host/wire.ts';
import { lastingTrouble } from './hostTrouble.ts';

const minute = 60_000;
const deathsInAMinute = 3;
const longestComplaint = 4000;

export interface HostProcessGiven {
  /** The folder of the host program. */
  programFolder: string;
  /** The folder of the built pages. */
  pages: string;
  /** The host passes it on to the programs that it opens for the user. */
  environment: NodeJS.ProcessEnv;
  calls: MainCalls;
  /** A new host replaces one that died. Windows, tray and so on have to be created again. */
  restarted(): void;
  /** The host cannot start, or dies again and again. It is not started any more. */
  failed(reason: string): void;
}

/** The desktop host, started again when it dies. */
export class HostProcess {
  readonly #given: HostProcessGiven;
  #child: ChildProcess;
  #wire: Wire<HostCalls, MainCalls>;
  #deaths: number[] = [];

  constructor(given: HostProcessGiven) {
    this.#given = given;
    [this.#child, this.#wire] = this.#start();
  }

  get tell(): Wire<HostCalls, MainCalls>['tell'] {
    return this.#wire.tell.bind(this.#wire);
  }

  get ask(): Wire<HostCalls, MainCalls>['ask'] {
    return this.#wire.ask.bind(this.#wire);
  }

  #start(): [ChildProcess, Wire<HostCalls, MainCalls>] {
    const { programFolder, pages, environment, calls } = this.#given;
    const child = spawn('gjs', ['-m', `${programFolder}/index.js`, programFolder, pages], {
      // A group of its own: Ctrl+C must reach main alone, which then ends in order. The closed pipe ends the host.
      detached: true,
      env: environment,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe'],
    });
    const pipe = child.stdio[3] as Socket;
    // Sends all that is written in one turn of the event loop at once: the host never shows half of a change.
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
    let started = false;
    child.stderr?.on('data', (text) => {
      complaints = `${complaints}${text}`.slice(-longestComplaint);
      // `lastingTrouble` explains the errors of a host that cannot start. Later ones are printed as they are.
      if (started) process.stderr.write(text);
    });
    pipe.once('data', () => (started = true));
    child.on('exit', (code) => started && this.#died(wire, code, complaints));
    // 'close' comes when all of stderr is read, which tells why a host could not start.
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
    if (trouble) this.#given.failed(trouble);
    else {
      [this.#child, this.#wire] = this.#start();
      this.#given.restarted();
    }
  }
}
