import { join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { net, protocol } from 'electron';
import { pageScheme } from '../pageAddresses.ts';

/** The private scheme leads into the folder of the built pages and nowhere else. */
export function servePages(folder: string): void {
  protocol.handle(pageScheme, ({ url }) => {
    const path = join(folder, decodeURIComponent(new URL(url).pathname));
    return path.startsWith(folder + sep) ? net.fetch(pathToFileURL(path).href) : Response.error();
  });
}
