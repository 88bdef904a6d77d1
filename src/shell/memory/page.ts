import { Emitter } from '../../shared/emitter.ts';
import { type ConsoleLevel, packArguments, type ToPage } from '../../shared/pageMessages.ts';
import type { Page, PageEvents } from '../desktop.ts';
import type { PageMessages } from '../pageMessages.ts';

const pageFolder = 'memory://pages/';

/** A page that draws nothing. The test does what its scripts would. */
export class MemoryPage extends Emitter<PageEvents> implements Page {
  /** Everything that main has pushed: channel and payload. */
  readonly received: [channel: string, ...payload: unknown[]][] = [];
  reloads = 0;
  /** If set, loading fails with it. */
  loadError: Error | undefined;
  readonly #messages: PageMessages;
  #url = '';
  #mayNavigate: (url: string) => boolean = () => false;

  constructor(messages: PageMessages) {
    super();
    this.#messages = messages;
  }

  loadFile(file: string, { query = {} }: { query?: Record<string, string> } = {}): Promise<void> {
    const parameters = String(new URLSearchParams(query));
    return this.loadURL(pageFolder + file + (parameters && `?${parameters}`));
  }

  async loadURL(url: string): Promise<void> {
    this.#url = url;
    await undefined;
    if (this.loadError) throw this.loadError;
    this.emit('did-finish-load');
  }

  reload(): void {
    this.reloads++;
    queueMicrotask(() => this.emit('did-finish-load'));
  }

  getURL(): string {
    return this.#url;
  }

  guardNavigation(isAllowed: (url: string) => boolean): void {
    this.#mayNavigate = isAllowed;
  }

  send(channel: string, ...payload: unknown[]): void {
    this.received.push(JSON.parse(JSON.stringify([channel, ...payload])));
  }

  // What the page does.

  /** Asks main, as a bridge does. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) =>
      this.#say({ invoke: channel, args: packArguments(args), call: 0 }, (message) => {
        if (!('answer' in message)) return;
        const { value, error } = JSON.parse(JSON.stringify(message));
        if (error === undefined) resolve(value);
        else reject(new Error(error));
      }),
    );
  }

  /** Tells main, without an answer. */
  tell(channel: string, ...args: unknown[]): void {
    this.#say({ send: channel, args: packArguments(args) }, () => {});
  }

  /** Writes on the page's console. */
  print(text: string, level: ConsoleLevel): void {
    this.emit('console-message', text, level);
  }

  /** False when the application does not allow it. */
  navigate(url: string): boolean {
    const allowed = this.#mayNavigate(url);
    if (allowed) void this.loadURL(url);
    return allowed;
  }

  #say(message: object, hear: (answer: ToPage) => void): void {
    this.#messages.receive(this, JSON.stringify(message), hear, () => {});
  }
}
