/*
 * Sends commands to the running application over a local socket, as JSON-RPC with one message per
 * line. Each call gets a number and a promise, and the line that comes back with this number
 * settles it. When the connection closes, the calls still open are rejected, so no test waits for
 * an application that has gone.
 */
import { connect, type Socket } from 'node:net';
import { readLines } from '../../src/shared/lines.ts';
import type { Rectangle } from '../../src/shell/desktop.ts';
import type { DriverEvent } from '../../src/shell/driver.ts';
import type { DialogAnswer, MenuName, Shown } from '../../src/shell/witness.ts';

export interface WindowReport {
  id: number;
  role: string;
  title: string;
  url: string;
  bounds: Rectangle;
  visible: boolean;
  focused: boolean;
  clickThrough: boolean;
}

/**
 * Gives `call` the types of its parameters and answers by method name. It exists for the compiler
 * only: nothing checks at run time that an answer has this shape.
 */
interface Methods {
  windows(params: Record<string, never>): WindowReport[];
  evaluate(params: { window: number | string; expression: string }): unknown;
  screenshot(params: { window?: number | string }): { png: string };
  answerDialog(params: { answer: DialogAnswer }): true;
  shown(params: Record<string, never>): Shown;
  chooseMenu(params: { menu: MenuName; label: string }): boolean;
  emit(params: { event: DriverEvent }): true;
  quit(params: Record<string, never>): true;
}

/** Client of `src/shell/driver.ts` in the running application. */
export class Driver {
  readonly #socket: Socket;
  /**
   * Calls without an answer so far, by id. An entry is removed when its answer arrives.
   */
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;

  static async connect(path: string): Promise<Driver> {
    const socket = connect(path);
    await new Promise((resolve, reject) => socket.once('connect', () => resolve(undefined)).once('error', reject));
    return new Driver(socket);
  }

  constructor(socket: Socket) {
    this.#socket = socket;
    // Answers may come in any order, since the id alone picks the call. Only the message of an
    // error is kept.
    readLines(socket, (line) => {
      const { id, result, error } = JSON.parse(line);
      const call = this.#calls.get(id);
      this.#calls.delete(id);
      if (error) call?.reject(new Error(error.message));
      else call?.resolve(result);
    });
    // Node throws when an `error` event has no listener. `close` follows it and rejects the open
    // calls.
    socket.on('error', () => {});
    socket.on('close', () => {
      for (const call of this.#calls.values()) call.reject(new Error('The application has ended'));
    });
  }

  call<Name extends keyof Methods>(
    method: Name,
    params: Parameters<Methods[Name]>[0],
  ): Promise<ReturnType<Methods[Name]>> {
    // Happens with a window from before a restart.
    if (this.#socket.destroyed) return Promise.reject(new Error('The application has ended'));
    const id = ++this.#lastId;
    const call = Promise.withResolvers<unknown>();
    this.#calls.set(id, call);
    this.#socket.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
    return call.promise as Promise<ReturnType<Methods[Name]>>;
  }

  /**
   * Destroying the socket leads to its `close` event, which rejects calls that are still open.
   */
  close(): void {
    this.#socket.destroy();
  }
}
