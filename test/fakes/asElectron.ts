/**
 * Runs an application on the stand-in for Electron, as if this were the platform ELECTRON_PLATFORM:
 * `node asElectron.ts .`. Like Electron, it makes the app ready when the main script has run to its end.
 */

import { createRequire, registerHooks } from 'node:module';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { app } from './electron.ts';

registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron'
      ? { url: import.meta.resolve('./electron.ts'), shortCircuit: true }
      : next(specifier, context),
});
Object.defineProperty(process, 'platform', { value: process.env.ELECTRON_PLATFORM });
Object.defineProperty(process.versions, 'electron', { value: '45.8.3' });
Object.defineProperty(process, 'defaultApp', { value: true });
process.argv.splice(1, 1);
const mainScript = createRequire(import.meta.url).resolve(resolve(process.argv[1] ?? ''));
await import(pathToFileURL(mainScript).href);
app.begin();
