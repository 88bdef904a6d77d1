/**
 * What a bridge script finds in its own world before the page starts. The page
 * sees nothing of it, only the one object that the bridge exposes.
 *
 * Calls between the page and that object carry plain data (as JSON has it,
 * `undefined` included), functions, promises and dropped files, both ways.
 */
interface VantrelHost {
  /** A request to main. Rejects with the message of what its handler threw. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** One-way, in order. */
  send(channel: string, ...args: unknown[]): void;
  /** Listens to what main pushes to this page. The answer removes exactly this listener. */
  on(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** Absolute path of a file that was dropped onto this page; "" for any other file. */
  pathOfFile(file: File): string;
  /** Gives the page a frozen global object with the functions of `calls`. Once a page, while the bridge script runs. */
  expose(name: string, calls: object): void;
}

declare const vantrelHost: VantrelHost;
