import type { Off } from '../shared/emitter.ts';
import { messageOf } from '../shared/messageOf.ts';
import type { ConsoleLevel, FromPage, ToPage } from '../shared/pageMessages.ts';
import type { Ipc, MessageEvent, Page } from './desktop.ts';

type Handler = (event: MessageEvent, ...args: unknown[]) => unknown;

/** Passes the requests and messages of pages to their handlers in main. */
export class PageMessages implements Ipc {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();
  readonly #unknown = new Set<string>();

  handle(channel: string, handler: Handler): Off {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already`);
    this.#handlers.set(channel, handler);
    return () => void this.#handlers.delete(channel);
  }

  on(channel: string, listener: Handler): Off {
    const own: Handler = (...details) => listener(...details);
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(own));
    return () => void listeners.delete(own);
  }

  /** `print` receives what the page wrote on its console. */
  receive(
    sender: Page,
    text: string,
    tell: (message: ToPage) => void,
    print: (text: string, level: ConsoleLevel) => void,
  ): void {
    const message = JSON.parse(text) as FromPage;
    if ('print' in message) {
      print(message.print, message.level);
      return;
    }
    // Sub-frames have no bridge, so that every message comes from the main frame.
    const event: MessageEvent = { sender, fromMainFrame: true };
    const args = Array.from(message.args);
    if ('invoke' in message) void this.#answer(event, message.invoke, args, message.call, tell);
    else this.#deliver(event, message.send, args);
  }

  async #answer(
    event: MessageEvent,
    channel: string,
    args: unknown[],
    answer: number,
    tell: (message: ToPage) => void,
  ): Promise<void> {
    const handler = this.#handlers.get(channel);
    if (!handler) this.#complain(channel);
    try {
      if (!handler) throw new Error(`Nobody answers "${channel}"`);
      tell({ answer, value: await handler(event, ...args) });
    } catch (error) {
      tell({ answer, error: messageOf(error) });
    }
  }

  #deliver(event: MessageEvent, channel: string, args: unknown[]): void {
    const listeners = this.#listeners.get(channel);
    if (!listeners?.size) this.#complain(channel);
    for (const listener of [...(listeners ?? [])]) listener(event, ...args);
  }

  #complain(channel: string): void {
    if (this.#unknown.has(channel)) return;
    this.#unknown.add(channel);
    console.error(`[desktop] A page spoke on "${channel}", where nobody listens`);
  }
}
