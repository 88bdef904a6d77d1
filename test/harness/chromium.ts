/*
 * Runs Chromium with a window and an extension on a virtual screen, and opens tabs in which a test
 * can run code. The port comes from a file that the browser writes into its profile. Tabs are
 * opened and closed over HTTP, while each evaluation has a WebSocket of its own, so calls share no
 * numbering or waiting list.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import type { VirtualScreen } from '../../scripts/virtualScreen.mjs';
import { until } from './until.ts';

/** A page of the browser. */
export interface Tab {
  /** Runs in the page. Promises are awaited; the answer comes as JSON. */
  evaluate<Answer>(expression: string): Promise<Answer>;
  close(): Promise<void>;
}

/** The real browser with one extension, on the pet's screen. It ends with the test. */
export async function startChromium(screen: VirtualScreen, given: { profile: string; extension: string }) {
  const browser = spawn(
    'chromium',
    [
      // A container has no user but root, whom the browser's own cage refuses.
      ...['--no-sandbox', '--disable-gpu', '--no-first-run', '--password-store=basic'],
      ...['--window-position=0,0', '--window-size=900,700', '--remote-debugging-port=0'],
      ...[`--user-data-dir=${given.profile}`, `--load-extension=${given.extension}`],
      'about:blank',
    ],
    { env: screen.environment, stdio: 'ignore' },
  );
  // Listens before anything is awaited, since an exit that came earlier would be missed.
  const ended = once(browser, 'exit');
  // Asks the browser to end, gives it up to ten seconds, then forces it. A test may call this
  // earlier; the second call at its end finds the process gone.
  const quit = async () => {
    browser.kill();
    await Promise.race([ended, sleep(10_000)]);
    browser.kill('SIGKILL');
  };
  onTestFinished(quit);

  const port = await until('the browser to answer', async () => {
    if (browser.exitCode !== null) throw new Error('The browser ended at once');
    // The file is missing until the browser listens, which reads as empty text and gives null, so
    // the wait goes on. Its first line is the port: "40123\n/devtools/…" gives "40123".
    const text = await readFile(join(given.profile, 'DevToolsActivePort'), 'utf8').catch(() => '');
    return text.split('\n')[0] || null;
  });
  const ask = async (way: string, method = 'GET') => {
    const answer = await fetch(`http://127.0.0.1:${port}/json/${way}`, { method });
    return answer.text();
  };

  const open = async (address: string): Promise<Tab> => {
    // The whole query is the address, so an `&` or `#` in it must be encoded.
    const { id, webSocketDebuggerUrl } = JSON.parse(await ask(`new?${encodeURIComponent(address)}`, 'PUT'));
    const call = async (method: string, params: object = {}) => {
      // With a fresh connection for each call, id 1 can serve every time. No events are switched
      // on, so the first message is taken for the answer.
      const line = new WebSocket(webSocketDebuggerUrl);
      try {
        await once(line, 'open');
        line.send(JSON.stringify({ id: 1, method, params }));
        const [{ data }] = await once(line, 'message');
        return JSON.parse(data).result;
      } finally {
        line.close();
      }
    };
    return {
      async evaluate(expression) {
        // `userGesture` lets the code do what a page may do only after a user's action.
        const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
        const { result, exceptionDetails } = await call('Runtime.evaluate', options);
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
        return result.value;
      },
      close: async () => void (await ask(`close/${id}`)),
    };
  };
  return { open, quit };
}
