/*
 * Starts Chromium and drives it over its DevTools protocol. The debugging port is read from what
 * the browser prints; an HTTP request to that port creates a page, and a WebSocket for each page
 * carries the commands from then on. Page actions go through one sending method, which pairs
 * answers with calls by number. A mouse click first asks the page where its target lies.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { VirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { Rectangle } from '../../src/shell/desktop.ts';
import { findInPage } from './findInPage.ts';
import { until } from './until.ts';

type Answer = Record<string, unknown>;

/** For a browser with a window, linked to the pet. */
interface BrowserOnScreen {
  screen: VirtualScreen;
  /** Folder of the profile, which is not removed. */
  profile: string;
  extension: string;
}

/** A Chromium under remote control, headless by default. */
export class Browser {
  readonly pid: number;
  readonly #port: string;
  readonly #end: () => void;

  private constructor(pid: number, port: string, end: () => void) {
    this.pid = pid;
    this.#port = port;
    this.#end = end;
  }

  static async start(shown?: BrowserOnScreen): Promise<Browser> {
    const folder = mkdtempSync(join(tmpdir(), 'browser-'));
    // Port 0 lets the system pick a free one, so several browsers can run side by side. The real
    // number has to be read from the output afterwards.
    const given = [
      ...['--no-sandbox', '--disable-gpu', '--no-first-run', '--remote-debugging-port=0'],
      ...(shown ? ['--window-size=900,700', `--load-extension=${shown.extension}`] : ['--headless=new']),
    ];
    const program = spawn('chromium', [...given, `--user-data-dir=${shown?.profile ?? folder}`, 'about:blank'], {
      env: shown?.screen.environment,
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    // Gathers stderr and a failure to spawn. Without the `error` listener, a missing program would
    // surface as an uncaught exception.
    let said = '';
    program.stderr.on('data', (text) => (said += text));
    program.on('error', (error) => (said += error));
    const ended = new Promise((resolve) => program.once('close', resolve));
    // The folder goes only after the process has closed, because a running browser still writes to
    // its profile. The caller does not wait for this.
    const end = () => {
      program.kill();
      void ended.then(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    };
    const port = await until('the browser', () => /ws:\/\/127\.0\.0\.1:(\d+)/.exec(said)?.[1]);
    return new Browser(program.pid ?? 0, port, end);
  }

  async open(url: string): Promise<BrowserPage> {
    // The page starts blank and goes to its address only once the socket is linked. Chromium wants
    // PUT for this request.
    const answer = await fetch(`http://127.0.0.1:${this.#port}/json/new?about:blank`, { method: 'PUT' });
    const { webSocketDebuggerUrl } = (await answer.json()) as { webSocketDebuggerUrl: string };
    const page = await BrowserPage.connect(webSocketDebuggerUrl);
    await page.go(url);
    return page;
  }

  close(): void {
    this.#end();
  }
}

export class BrowserPage {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, (answer: Answer) => void>();
  #calls = 0;

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    // Events of the protocol come over the same socket without an id, so they find no waiting call
    // and are dropped. A refused command still resolves, as `{ error }`; `evaluate` turns that
    // into an exception.
    socket.onmessage = ({ data }) => {
      const { id, result, error } = JSON.parse(String(data));
      this.#waiting.get(id)?.(result ?? { error });
      this.#waiting.delete(id);
    };
    // A page that is told to close can be gone before it answers.
    socket.onclose = () => {
      for (const answer of this.#waiting.values()) answer({ error: 'The page has gone' });
    };
  }

  static async connect(url: string): Promise<BrowserPage> {
    const socket = new WebSocket(url);
    // A WebSocket throws when something is sent before it is open.
    await new Promise((resolve) => {
      socket.onopen = resolve;
    });
    return new BrowserPage(socket);
  }

  send(method: string, params: object = {}): Promise<Answer> {
    this.#calls += 1;
    const id = this.#calls;
    const answer = new Promise<Answer>((resolve) => this.#waiting.set(id, resolve));
    this.#socket.send(JSON.stringify({ id, method, params }));
    return answer;
  }

  /**
   * Returns when the browser has answered the navigation, which can be before the page has loaded.
   * What follows has to wait for its content, as `click` does.
   */
  async go(url: string): Promise<void> {
    await this.send('Page.enable');
    await this.send('Page.navigate', { url });
  }

  /**
   * The value is copied out as JSON, so DOM nodes cannot be returned. A promise in the page is
   * awaited first.
   */
  async evaluate<Result>(expression: string): Promise<Result> {
    const answer = await this.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true });
    const { result, exceptionDetails, error } = answer as { result: { value: Result } } & Answer;
    if (exceptionDetails || error) throw new Error(JSON.stringify(exceptionDetails ?? error));
    return result.value;
  }

  /** Waits until something with this text or label can be clicked, and clicks it. */
  async click(text: string): Promise<void> {
    // Puts the source text of the function into the expression and calls it there.
    // `JSON.stringify` keeps quotes in the text from ending the string early.
    const find = `(${findInPage})(${JSON.stringify(text)}, true)`;
    const { x, y, width, height } = await until(`"${text}" in the browser`, () =>
      this.evaluate<Rectangle | null>(find),
    );
    // Aims at the centre: a box with x 100 and width 40 is clicked at 120.
    const place = { x: x + width / 2, y: y + height / 2, button: 'left', clickCount: 1 };
    for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
      await this.send('Input.dispatchMouseEvent', { type, ...place });
    }
  }

  async close(): Promise<void> {
    await this.send('Page.close');
  }

  /**
   * Inserts the whole text at once where the focus is, without a key event for each letter, so a
   * field must have the focus before.
   */
  async type(text: string): Promise<void> {
    await this.send('Input.insertText', { text });
  }

  async pressEnter(): Promise<void> {
    const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 };
    // The `text` makes the key produce a character as well, which Enter needs to have its usual
    // effect in a field.
    await this.send('Input.dispatchKeyEvent', { type: 'keyDown', ...key, text: '\r' });
    await this.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  }
}
