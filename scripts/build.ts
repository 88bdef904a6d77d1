/** One build for everything that runs: main, host program, bridges, pages. */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type BuildOptions, build as esbuild } from 'esbuild';
import { build as vite } from 'vite';
import { pluginServer } from '../src/main/base/releaseSettings.ts';
import { signingKeysOf } from '../src/main/plugins/packages/trustRoots.ts';
import { windowKinds, windowRoles } from '../src/shared/channels/row.ts';
import { bridgeMethods } from '../src/shared/channels/table.ts';
import { dshPluginName } from '../src/shared/dshBridge.ts';
import { pluginProgram } from './pluginProgram.ts';

const root = join(import.meta.dirname, '..');
const out = join(root, 'out');

/** Obsidian evaluates it as a script, in a page that has the modules of Node. */
export const obsidianPlugin: BuildOptions = {
  entryPoints: [join(root, 'links/obsidian/plugin.ts')],
  outfile: join(root, 'resources/obsidian-plugin/main.js'),
  bundle: true,
  platform: 'node',
  format: 'cjs',
  target: 'es2022',
  // Old ones know Node's modules only by their plain names.
  supported: { 'node-colon-prefix-import': false, 'node-colon-prefix-require': false },
  external: ['obsidian'],
  minifySyntax: true,
};

export const mainProgram = {
  entryPoints: [join(root, 'src/main/index.ts')],
  outdir: join(out, 'main'),
  bundle: true,
  // A browser's host reads only its own part, and the desktop comes up before the rest is read.
  splitting: true,
  platform: 'node',
  format: 'esm',
  target: 'node24',
  external: ['electron'],
  sourcemap: 'linked',
  banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
} satisfies BuildOptions;

export async function build(): Promise<void> {
  // With a wrong key the pet would never appear.
  signingKeysOf(pluginServer);
  // The parts are called after their content, so old ones would stay.
  await rm(join(out, 'main'), { recursive: true, force: true });
  await Promise.all([
    esbuild(obsidianPlugin),
    esbuild(pluginProgram),
    esbuild(mainProgram),
    // Agents start it at every step of their work, with whatever Node the pet has: the smaller the better.
    esbuild({
      entryPoints: [join(root, 'src/main/agentRuntime/lifecycleHook/index.ts')],
      outfile: join(out, 'hooks/lifecycle-hook.cjs'),
      bundle: true,
      platform: 'node',
      format: 'cjs',
      target: 'node20',
      minifySyntax: true,
    }),
    esbuild({
      entryPoints: { 'dsh-observer': join(root, 'src/main/agentRuntime/dshObserver/index.ts') },
      outdir: join(out, 'hooks'),
      bundle: true,
      platform: 'node',
      format: 'esm',
      target: 'node20',
      minifySyntax: true,
    }),
    // The page brings React along, and a loader that takes the module as what a function answers.
    esbuild({
      entryPoints: { 'dsh-pet': join(root, 'src/renderer/src/dshPet/index.ts') },
      outdir: join(out, 'hooks'),
      bundle: true,
      format: 'cjs',
      target: 'safari16',
      external: ['react'],
      loader: { '.css': 'text' },
      inject: [join(root, 'src/renderer/src/dshPet/jsx.ts')],
      tsconfigRaw: { compilerOptions: { jsx: 'react', jsxFactory: 'createElement', jsxFragmentFactory: 'Fragment' } },
      minifySyntax: true,
      banner: {
        js: `__ModuleLoader__.load({ id: '${dshPluginName}', factory: (require) => {\nconst module = { exports: {} };`,
      },
      footer: { js: "return Object.assign({ [Symbol.toStringTag]: 'Module' }, module.exports);\n} });" },
    }),
    esbuild({
      entryPoints: [join(root, 'src/shell/linux-host/index.ts')],
      outfile: join(out, 'host/index.js'),
      bundle: true,
      platform: 'neutral',
      format: 'esm',
      target: 'es2022',
      external: ['gi://*', 'cairo', 'system'],
    }),
    esbuild({
      entryPoints: ['pageWorld', 'bridgeWorld'].map((name) => join(root, `src/shell/linux-host/page/${name}.ts`)),
      outdir: join(out, 'host'),
      bundle: true,
      format: 'iife',
      target: 'safari16',
    }),
    // Electron reads it as a script, in the world of a page's bridge.
    esbuild({
      entryPoints: [join(root, 'src/shell/electron/preload/index.ts')],
      outfile: join(out, 'electron/preload.js'),
      bundle: true,
      format: 'cjs',
      external: ['electron'],
    }),
    esbuild({
      entryPoints: Object.values(windowKinds).map(({ bridge }) => join(root, `src/bridges/${bridge}.ts`)),
      outdir: join(out, 'bridges'),
      // Each bridge gets its own lines of the table, without the schemas.
      define: Object.fromEntries(
        windowRoles.map((role) => [`methodsOf.${windowKinds[role].bridge}`, JSON.stringify(bridgeMethods(role))]),
      ),
      bundle: true,
      format: 'iife',
      target: 'safari16',
    }),
    vite({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' }),
  ]);
}

if (import.meta.main) await build();
