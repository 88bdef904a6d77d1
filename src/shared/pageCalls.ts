import { Emitter } from './emitter.ts';
import { type FromPage, packArguments, type ToPage } from './pageMessages.ts';

/** Matches a bridge's calls with their answers and distributes pushes. `tell` is what sends a message to main. */
export class PageCalls {
  readonly #tell: (message: FromPage) => void;
  readonly #pushes = new Emitter<Record<string, unknown[]>>();
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  // A random start, so that a late answer to the previous page in this window matches no call of this one.
  #lastCall = Math.floor(Math.random() * 2 ** 50);

  constructor(tell: (message: FromPage) => void) {
    this.#tell = tell;
  }

  readonly invoke = (channel: string, ...args: unknown[]): Promise<unknown> => {
    const call = ++this.#lastCall;
    const answer = Promise.withResolvers<unknown>();
    this.#calls.set(call, answer);
    this.#tell({ invoke: channel, args: packArguments(args), call });
    return answer.promise;
  };

  readonly send = (channel: string, ...args: unknown[]): void =>
    this.#tell({ send: channel, args: packArguments(args) });

  readonly on = (channel: string, listener: (...payload: unknown[]) => void): (() => void) =>
    this.#pushes.on(channel, listener);

  receive(message: Extract<ToPage, { push: string } | { answer: number }>): void {
    if ('push' in message) {
      this.#pushes.emit(message.push, ...Array.from(message.args));
      return;
    }
    const { answer, value, error } = message;
    const call = this.#calls.get(answer);
    this.#calls.delete(answer);
    if (error === undefined) call?.resolve(value);
    else call?.reject(new Error(error));
  }
}
