/** Opens the pages in Chromium, whose engine shows them on macOS and Windows. */

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import { launch } from '../src/main/startup/launch.ts';
import { appTexts } from '../src/shared/i18n/app.ts';
import { type FromPage, packArguments, type ToPage } from '../src/shared/pageMessages.ts';
import { MemoryDesktop } from '../src/shell/memory/index.ts';
import type { MemoryWindow } from '../src/shell/memory/windows.ts';
import { Browser } from './harness/browser.ts';
import { until } from './harness/until.ts';

const root = join(import.meta.dirname, '..');
const types: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
};
const ownScheme = /vantrel-plugin-asset:(\/\/)?/g;

/** Serves the built pages. Chromium cannot load our own scheme, so its pictures are served under `/own-scheme/`. */
async function servePages({ protocol }: MemoryDesktop): Promise<string> {
  const server = createServer(async ({ url = '' }, answer) => {
    const { pathname } = new URL(url, 'http://localhost');
    const [, picture] = /^\/own-scheme\/(.+)/.exec(pathname) ?? [];
    if (picture) {
      const { status, headers, body } = await protocol.fetch(`vantrel-plugin-asset://${picture}`);
      answer.writeHead(status, headers).end(body);
      return;
    }
    const type = types[extname(pathname)] ?? 'image/png';
    const path = join(root, 'out/renderer', pathname);
    if (!existsSync(path)) {
      answer.writeHead(404).end();
      return;
    }
    const file = readFileSync(path);
    answer.setHeader('Content-Type', type);
    answer.end(
      type.startsWith('text') ? String(file).replace(ownScheme, (_, slashes) => (slashes ? '/own-scheme/' : '')) : file,
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Runs before the page's scripts: a stand-in for Electron's modules, then the real preload script and bridge. */
const beforeThePage = (bridge: string) => `{
  const said = [];
  const complaints = [];
  const trial = { complaints, take: () => said.splice(0) };
  const electron = {
    ipcRenderer: { send: (_, text) => said.push(text), on: (_, hear) => (trial.hear = (text) => hear({}, text)) },
    contextBridge: { exposeInMainWorld: (name, value) => (globalThis[name] = value) },
    webUtils: { getPathForFile: () => '' },
  };
  const require = () => electron;
  Object.assign(globalThis, { trial });
  for (const level of ['warn', 'error']) console[level] = (...texts) => complaints.push(texts.join(' '));
  addEventListener('error', ({ message, target }) => complaints.push(message ?? 'not loaded: ' + target.src), true);
  addEventListener('unhandledrejection', ({ reason }) => complaints.push(String(reason)));
  addEventListener('securitypolicyviolation', ({ blockedURI }) => complaints.push('forbidden: ' + blockedURI));
  ${readFileSync(join(root, 'out/electron/preload.js'), 'utf8')}
  ${readFileSync(bridge, 'utf8')}
}`;

/** Opens a window's page, connects it to the application for 3 s, and returns its errors and warnings. */
async function complaintsOf(browser: Browser, address: string, window: MemoryWindow, picture: string) {
  const { options, page } = window;
  const shown = await browser.open('about:blank');
  const takeSize = () => {
    const { width, height } = window.getBounds();
    return shown.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
  };
  await takeSize();
  await shown.send('Page.addScriptToEvaluateOnNewDocument', { source: beforeThePage(options.bridge) });
  await shown.go(page.getURL().replace('memory://pages', address));
  await until('the page', () => shown.evaluate(`document.readyState === 'complete' && 'trial' in globalThis`));

  const hear = (message: ToPage) => shown.evaluate(`trial.hear(${JSON.stringify(JSON.stringify(message))})`);
  let pushed = 0;
  window.on('resize', () => void takeSize());
  for (const end = Date.now() + 3000; Date.now() < end; await sleep(25)) {
    for (const text of await shown.evaluate<string[]>('trial.take()')) {
      const message = JSON.parse(text) as Exclude<FromPage, { print: string }>;
      const args = Array.from(message.args);
      if ('send' in message) page.tell(message.send, ...args);
      else
        await page.invoke(message.invoke, ...args).then(
          (value) => hear({ answer: message.call, value }),
          (error) => hear({ answer: message.call, error: error.message }),
        );
    }
    for (; pushed < page.received.length; pushed++) {
      const [push, ...payload] = page.received[pushed]!;
      await hear({ push, args: packArguments(payload) });
    }
  }
  const { data } = await shown.send('Page.captureScreenshot');
  writeFileSync(picture, Buffer.from(String(data), 'base64'));
  const complaints = await shown.evaluate<string[]>('trial.complaints');
  await shown.close();
  return complaints;
}

test.each(['en', 'zh'] as const)('every page opens in Chromium without a complaint (%s)', async (language) => {
  const desktop = new MemoryDesktop({ home: temporaryFolder(), appPath: root, languages: [language] });
  await launch(desktop, {});
  const address = await servePages(desktop);
  const browser = await Browser.start();
  onTestFinished(() => browser.close());
  const { traySettings, trayConversation, trayRestScreen } = appTexts[language];
  for (const label of [traySettings, trayConversation, trayRestScreen]) desktop.tray.icons[0]?.chooseMenu(label);
  await until('all windows', () => desktop.windows.open.some(({ role }) => role === 'rest-screen'));

  const pictures = join(root, 'out/chromium');
  mkdirSync(pictures, { recursive: true });
  const complaints: Record<string, string[]> = {};
  // One after the other: a browser draws only the page in front.
  for (const window of [...desktop.windows.open]) {
    const picture = join(pictures, `${window.role}-${language}.png`);
    complaints[window.role] = await complaintsOf(browser, address, window, picture);
  }
  expect(complaints).toEqual({
    pet: [],
    'pet-drop': [],
    settings: [],
    chat: [],
    'rest-screen': [],
  });
});

test('a rest screen whose window gets its size after the first drawing is filled all the same', async () => {
  const address = await servePages(new MemoryDesktop({ home: temporaryFolder(), appPath: root }));
  const browser = await Browser.start();
  onTestFinished(() => browser.close());
  const page = await browser.open('about:blank');
  const source = `{
    const { get } = Object.getOwnPropertyDescriptor(window, 'innerWidth');
    let isDrawn = false;
    Object.defineProperty(window, 'innerWidth', { get: () => (isDrawn ? get.call(window) : 0), configurable: true });
    const look = () => (isDrawn ||= document.querySelector('canvas') !== null);
    new MutationObserver(look).observe(document, { childList: true, subtree: true });
  }`;
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source });
  await page.go(`${address}/rest.html`);
  await until('the sky', () => page.evaluate(`document.querySelector('canvas')?.width === innerWidth`));
});
