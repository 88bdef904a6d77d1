/**
 * What the desktop gives to a bridge script, which runs in a world of its own before the page starts. The page sees
 * only the object that the bridge exposes. Arguments and results may be plain data (JSON and `undefined`), functions,
 * promises and dropped files, in both directions.
 */
interface VantrelHost {
  /** Sends a request to main. Rejects with the message of the error that its handler threw. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Sends without an answer. Messages arrive in order. */
  send(channel: string, ...args: unknown[]): void;
  /** Listens to pushes from main. Returns the function that removes this listener. */
  on(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** The absolute path of a file that was dropped onto this page; "" for any other file. */
  pathOfFile(file: File): string;
  /** Defines a frozen global object in the page. Only once per page, while the bridge script runs. */
  expose(name: string, calls: object): void;
}

declare const vantrelHost: VantrelHost;
