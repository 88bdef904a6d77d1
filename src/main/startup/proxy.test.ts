import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { startFakeProvider } from '../../../test/fakes/provider.ts';
import { setProxyFromEnvironment } from './proxy.ts';

test.each(['HTTPS_PROXY', 'https_proxy'])(
  'what lies behind the proxy of %s is asked through it, this machine never',
  async (name) => {
    const asked: (string | undefined)[] = [];
    const proxy = createServer().on('connect', ({ url }, socket) => {
      asked.push(url);
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    });
    await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
    const provider = await startFakeProvider();
    const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
    const end = setProxyFromEnvironment({ [name]: address, HTTP_PROXY: `http://${address}`, NO_PROXY: 'near.invalid' });
    onTestFinished(async () => {
      end();
      proxy.close();
      await provider.close();
    });
    for (const host of ['far.invalid', 'near.invalid']) await expect(fetch(`https://${host}/`)).rejects.toThrow();
    expect((await fetch(provider.url, { method: 'POST' })).ok).toBe(true);
    expect(asked).toEqual(['far.invalid:443']);
  },
);
