import { join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { net, protocol } from 'electron';

/** Where pages live: a private scheme that serves the folder of the built pages and nothing else. */
export const pageScheme = 'vantrel-app';
export const pageFolder = `${pageScheme}://pages/`;

export function servePages(folder: string): void {
  protocol.handle(pageScheme, ({ url }) => {
    const path = join(folder, decodeURIComponent(new URL(url).pathname));
    return path.startsWith(folder + sep) ? net.fetch(pathToFileURL(path).href) : Response.error();
  });
}
