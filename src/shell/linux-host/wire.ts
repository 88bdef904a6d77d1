/** One end of the pipe between the application and its desktop host: a JSON text a line, calls and answers both ways. */

import { messageOf } from '../../shared/messageOf.ts';

export type Callable<Calls> = { [Name in keyof Calls]: (...args: never[]) => unknown };

type Call = [name: string, args: unknown[], id?: number];
type Answer = [id: number, value: unknown, error?: string];

interface Waiting {
  resolve: (value: never) => void;
  reject: (error: Error) => void;
}

export class Wire<Theirs extends Callable<Theirs>, Ours extends Callable<Ours>> {
  readonly #write: (line: string) => void;
  readonly #ours: ReadonlyMap<string, (...args: unknown[]) => unknown>;
  readonly #waiting = new Map<number, Waiting>();
  #lastId = 0;

  constructor(ours: Ours, write: (line: string) => void) {
    this.#ours = new Map(Object.entries(ours));
    this.#write = write;
  }

  tell<Name extends keyof Theirs & string>(name: Name, ...args: Parameters<Theirs[Name]>): void {
    this.#send([name, args]);
  }

  ask<Name extends keyof Theirs & string>(
    name: Name,
    ...args: Parameters<Theirs[Name]>
  ): Promise<Awaited<ReturnType<Theirs[Name]>>> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#waiting.set(id, { resolve, reject });
      this.#send([name, args, id]);
    });
  }

  receive(line: string): void {
    const message = JSON.parse(line) as Call | Answer;
    if (typeof message[0] === 'string') void this.#serve(message as Call);
    else this.#settle(message as Answer);
  }

  /** The other end is gone: all calls without an answer are rejected. */
  close(reason: string): void {
    for (const { reject } of this.#waiting.values()) reject(new Error(reason));
    this.#waiting.clear();
  }

  #send(message: Call | Answer): void {
    this.#write(`${JSON.stringify(message)}\n`);
  }

  async #serve([name, args, id]: Call): Promise<void> {
    const call = this.#ours.get(name);
    if (id === undefined) return void call?.(...args);
    try {
      this.#send([id, await call?.(...args)]);
    } catch (error) {
      this.#send([id, null, messageOf(error)]);
    }
  }

  #settle([id, value, error]: Answer): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error === undefined) waiting?.resolve(value as never);
    else waiting?.reject(new Error(error));
  }
}
