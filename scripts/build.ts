/** One build for everything that runs: main, host program, bridges, pages. */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type BuildOptions, build as esbuild } from 'esbuild';
import { build as vite } from 'vite';
import { windowKinds, windowRoles } from '../src/shared/channels/row.ts';
import { bridgeMethods } from '../src/shared/channels/table.ts';
import { dshPluginName } from '../src/shared/dshBridge.ts';
import { checkRelease } from './packing/releaseCheck.ts';
import { pluginProgram } from './pluginProgram.ts';
import { run } from './setup.mjs';

const root = join(import.meta.dirname, '..');
const out = join(root, 'out');

/** Obsidian runs it as a CommonJS script, in a page with Node's modules. */
export const obsidianPlugin: BuildOptions = {
  entryPoints: [join(root, 'links/obsidian/plugin.ts')],
  outfile: join(root, 'resources/obsidian-plugin/main.js'),
  bundle: true,
  platform: 'node',
  format: 'cjs',
  target: 'es2022',
  // Old versions of Obsidian do not know `node:` names.
  supported: { 'node-colon-prefix-import': false, 'node-colon-prefix-require': false },
  external: ['obsidian'],
  minifySyntax: true,
};

export const mainProgram = {
  entryPoints: [join(root, 'src/main/index.ts')],
  outdir: join(out, 'main'),
  bundle: true,
  // The browser's messaging host loads only its own part, and the desktop starts before the rest is loaded.
  splitting: true,
  platform: 'node',
  format: 'esm',
  target: 'node24',
  external: ['electron'],
  sourcemap: 'linked',
  banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
} satisfies BuildOptions;

export async function build(): Promise<void> {
  checkRelease();
  // File names contain a hash, so old files would stay.
  await rm(join(out, 'main'), { recursive: true, force: true });
  await Promise.all([
    esbuild(obsidianPlugin),
    esbuild(pluginProgram),
    esbuild(mainProgram),
    // Agents start it at every step of their work, so it has to be small.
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
    // The page provides React, and a loader that gets the module from a factory function.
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
    // A preload script of Electron, which has to be CommonJS.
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
      // Puts only a bridge's own methods into it, without the schemas of the table.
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

// Not `import.meta.main`: on macOS and Windows this runs on the user's own Node, and some do not know it.
if (process.argv[1]?.endsWith('build.ts')) await run(() => build().then(() => 0));
