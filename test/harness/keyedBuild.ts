import { join } from 'node:path';
import { build, type Plugin } from 'esbuild';
import { mainProgram } from '../../scripts/build.ts';
import type { PluginServer } from '../../src/main/base/releaseSettings.ts';

/** Builds the application for a plugin server and its keys. Returns the path of the main program. */
export async function buildWithKeys(pluginServer: PluginServer): Promise<string> {
  const contents = `export const contentServer = { host: '', keys: [] };
    export const pluginServer = ${JSON.stringify(pluginServer)};`;
  const settings: Plugin = {
    name: 'settings',
    setup: (bundle) => bundle.onLoad({ filter: /releaseSettings\.ts$/ }, () => ({ contents, loader: 'js' })),
  };
  await build({ ...mainProgram, outdir: join(mainProgram.outdir, '../keyed'), plugins: [settings] });
  return 'out/keyed/index.js';
}
