/** Lets a test see and do in the running application what a user could: JSON-RPC 2.0 over a private socket, line by line. */

import { rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { readLines } from '../shared/lines.ts';
import { messageOf } from '../shared/messageOf.ts';
import type { Desktop, DesktopWindow, PowerEvents } from './desktop.ts';
import { type DialogAnswer, type MenuName, Witness } from './witness.ts';

export type DriverEvent = keyof PowerEvents | 'activate';

/** What the driver needs from a desktop beyond the contract. */
export interface DriverFacts {
  /** The value of an expression in the page, with promises awaited. */
  evaluate(window: DesktopWindow, expression: string): Promise<unknown>;
  /** A PNG picture of a page, or of the whole screen. */
  screenshot(window: DesktopWindow | null): Promise<Uint8Array>;
  emit(event: DriverEvent): void;
  /** Settles when the screen shows all that the application has asked for. */
  catchUp(): Promise<unknown>;
}

const events: readonly string[] = [
  'suspend',
  'resume',
  'lock-screen',
  'unlock-screen',
  'activate',
] satisfies DriverEvent[];

interface Call {
  id?: number | string;
  method: string;
  params?: Record<string, unknown>;
}

/** In a test run from the sources, opens the socket and returns a recording desktop. Otherwise returns `desktop`. */
export function withDriver(desktop: Desktop, facts: DriverFacts): Desktop {
  const { VANTREL_USER_DATA_DIR, VANTREL_E2E_DRIVER: path } = process.env;
  if (desktop.app.isPackaged || !VANTREL_USER_DATA_DIR || !path) return desktop;
  const witness = new Witness(desktop);

  const find = (wanted: unknown): DesktopWindow => {
    const window = witness.windows.findLast(({ id, role }) => id === wanted || role === wanted);
    if (!window) throw new Error(`There is no window ${JSON.stringify(wanted)}`);
    return window;
  };

  const methods: Record<string, (params: Record<string, unknown>) => unknown> = {
    async windows() {
      await facts.catchUp();
      return witness.windows.map((window) => ({
        id: window.id,
        role: window.role,
        title: window.getTitle(),
        url: window.page.getURL(),
        bounds: window.getBounds(),
        visible: window.isVisible(),
        focused: window.isFocused(),
        clickThrough: witness.clickThrough.has(window),
      }));
    },
    evaluate: ({ window, expression }) => facts.evaluate(find(window), String(expression)),
    async screenshot({ window }) {
      const png = await facts.screenshot(window === undefined ? null : find(window));
      return { png: Buffer.from(png).toString('base64') };
    },
    answerDialog({ answer }) {
      witness.answerDialog(answer as DialogAnswer);
      return true;
    },
    shown: () => witness.takeShown(),
    chooseMenu: ({ menu, label }) => witness.chooseMenu(menu as MenuName, String(label)),
    emit({ event }) {
      if (!events.includes(String(event))) throw new Error(`There is no event ${JSON.stringify(event)}`);
      facts.emit(event as DriverEvent);
      return true;
    },
    quit() {
      setImmediate(() => desktop.app.quit());
      return true;
    },
  };

  async function answer(line: string): Promise<object> {
    let id: Call['id'] | null = null;
    try {
      const call = JSON.parse(line) as Call;
      id = call.id ?? null;
      const method = Object.hasOwn(methods, call.method) ? methods[call.method] : undefined;
      if (!method) return { jsonrpc: '2.0', id, error: { code: -32601, message: `There is no method ${call.method}` } };
      return { jsonrpc: '2.0', id, result: (await method(call.params ?? {})) ?? null };
    } catch (error) {
      const code = error instanceof SyntaxError ? -32700 : -32000;
      return { jsonrpc: '2.0', id, error: { code, message: messageOf(error) } };
    }
  }

  const serve = (socket: Socket): void => {
    socket.on('error', () => {});
    readLines(socket, (line) => {
      void answer(line).then((reply) => socket.write(`${JSON.stringify(reply)}\n`));
    });
  };

  // On Windows the path names a pipe, not a file.
  if (process.platform !== 'win32') rmSync(path, { force: true });
  // The socket file is private from the start: after a later `chmod` somebody might already be connected.
  const umask = process.umask(0o177);
  createServer(serve).listen(path).unref();
  process.umask(umask);
  return witness.desktop;
}
