import { join } from 'node:path';
import type { BuildOptions } from 'esbuild';

const root = join(import.meta.dirname, '..');

/** Bundled into one file, since a plugin's process may read nothing else but its own package. */
export const pluginProgram: BuildOptions = {
  entryPoints: [join(root, 'src/main/plugins/external/child/index.ts')],
  outfile: join(root, 'resources/plugin-host-v1.mjs'),
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node24',
  minifySyntax: true,
};
