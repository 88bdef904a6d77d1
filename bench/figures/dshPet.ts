import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { build } from 'esbuild';
import { bridgeEndpoint } from '../../src/shared/dshBridge.ts';
import { Browser } from '../../test/harness/browser.ts';
import type { FeatureFigure } from '../figure.ts';
import { familyOf, loadDuring } from '../processes.ts';

const root = join(import.meta.dirname, '../..');

/** Stand-in for the page of DeepSeek Harness, with what the small pet needs of it. */
const host = `
  import * as React from 'react';
  import { createRoot } from 'react-dom/client';
  const register = (_, Presence) => createRoot(document.body).render(React.createElement(Presence));
  const slots = { inject: (_, run) => run(), register };
  globalThis.__ModuleLoader__ = { load: ({ factory }) => factory(() => React).apply({ slots }) };
`;

/** Additional load of a quiet page with the small pet in it, in percent of one core. */
export const smallPet: FeatureFigure = {
  name: 'Small pet in a page',
  unit: '%',
  goal: { value: 3 },
  async measure() {
    const { outputFiles } = await build({
      stdin: { contents: host, resolveDir: root },
      bundle: true,
      write: false,
      define: { 'process.env.NODE_ENV': '"production"' },
    });
    const status = {
      observer: true,
      vantrelConnected: true,
      activity: 'idle',
      webPetProtocolVersion: 2,
      actionProtocolVersion: 1,
      uiCapability: 'x',
    };
    // Keys are compared with the whole request URL, including a query, and a URL without an entry
    // gets an empty answer. In the page, host.js comes before client.js, so the global module
    // loader exists when the script of the pet runs.
    const answers: Record<string, string | Buffer> = {
      '/alone': '<p>Quiet</p>',
      '/': '<body><script src="/host.js"></script><script src="/client.js"></script></body>',
      '/host.js': outputFiles[0]?.text ?? '',
      '/client.js': readFileSync(join(root, 'out/hooks/dsh-pet.js')),
      '/vantrel-pal/pets/mossbell.webp': readFileSync(
        join(root, 'resources/native-pets/mossbell/local/spritesheet.webp'),
      ),
      [bridgeEndpoint]: JSON.stringify(status),
    };
    // Port 0 lets the system pick a free one, which can be read from the address once the server
    // listens.
    const server = createServer(({ url = '' }, response) => response.end(answers[url])).listen(0, '127.0.0.1');
    await new Promise((resolve) => server.once('listening', resolve));
    const browser = await Browser.start();
    try {
      const page = await browser.open('about:blank');
      // Ten seconds for loading and settling are not measured. The processes are looked up after
      // that, since the browser may start new ones for a page.
      const loadOf = async (path: string) => {
        await page.go(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`);
        await sleep(10_000);
        return loadDuring(familyOf(browser.pid), () => sleep(20_000));
      };
      const alone = await loadOf('/alone');
      const together = await loadOf('/');
      // Without this check, a pet that never appeared would look like one that costs nothing.
      const isThere = await page.evaluate<boolean>(`document.querySelector('.vantrelPalSprite') !== null`);
      if (!isThere) throw new Error('There is no pet in the page');
      return Math.max(0, together - alone);
    } finally {
      browser.close();
      // Connections that the browser left open could otherwise keep the server from closing.
      server.closeAllConnections();
      server.close();
    }
  },
};
