import { registerHooks } from 'node:module';
import { extname, isAbsolute, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Throws unless the path lies below the folder. */
export function assertContained(folder: string, path: string): void {
  const way = relative(folder, path);
  const isInside = way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
  if (!isInside) throw new Error('Path outside signed package');
}

/** From then on every import, static or dynamic, loads modules of the package only, and none of Node's. */
export function registerSignedPackageImportGate(packageDirectory: string): void {
  registerHooks({
    resolve(specifier, context, nextResolve) {
      const resolved = nextResolve(specifier, context);
      if (!resolved.url.startsWith('file:')) throw new Error('Only signed package files may load');
      const path = fileURLToPath(resolved.url);
      assertContained(packageDirectory, path);
      if (!['.mjs', '.json'].includes(extname(path))) {
        throw new Error('Only ESM or declarative JSON package modules may load');
      }
      return resolved;
    },
  });
}
