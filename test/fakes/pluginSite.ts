import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';

/** A web server on loopback for packed plugins, which compresses on request and can be made to fail. */
export interface FakePluginSite {
  /** Host and port, as in `releaseSettings.ts`. */
  readonly host: string;
  /** File for `NODE_EXTRA_CA_CERTS`, which makes Node trust this server. */
  readonly certificate: string;
  /** Its files are served. */
  folder: string;
  /** Answers requests instead of the server, which would have sent `content`. */
  misbehave: ((response: ServerResponse, content: Buffer) => unknown) | undefined;
  close(): void;
}

const prefix = '/updates/plugins/v1/';

export async function startPluginSite(): Promise<FakePluginSite> {
  const keys = mkdtempSync(join(tmpdir(), 'plugin-site-keys-'));
  const [key, certificate] = [join(keys, 'key.pem'), join(keys, 'certificate.pem')];
  const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'];
  const request = ['req', '-x509', '-newkey', 'ed25519', '-nodes', '-days', '2', ...subject];
  execFileSync('openssl', [...request, '-keyout', key, '-out', certificate], { stdio: 'pipe' });
  const identity = { key: readFileSync(key), cert: readFileSync(certificate) };
  const server = createServer(identity, ({ url = '', headers }, response) => {
    const path = join(site.folder, url.replace(prefix, ''));
    if (!existsSync(path)) response.writeHead(404).end();
    else if (site.misbehave) site.misbehave(response, readFileSync(path));
    else if (String(headers['accept-encoding']).includes('gzip')) {
      const packed = gzipSync(readFileSync(path));
      response.writeHead(200, { 'Content-Encoding': 'gzip', 'Content-Length': packed.length }).end(packed);
    } else response.end(readFileSync(path));
  });
  await new Promise<void>((resolve) => server.listen(0, 'localhost', resolve));
  const site: FakePluginSite = {
    host: `localhost:${(server.address() as AddressInfo).port}`,
    certificate,
    folder: keys,
    misbehave: undefined,
    close() {
      server.close();
      server.closeAllConnections();
      rmSync(keys, { recursive: true });
    },
  };
  return site;
}
