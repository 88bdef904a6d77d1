/** One build for everything that runs: main, host program, bridges, pages. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { build as esbuild } from 'esbuild';
import { build as vite } from 'vite';

const root = join(import.meta.dirname, '..');
const out = join(root, 'out');

async function scripts(folder: string): Promise<string[]> {
  const names = await readdir(join(root, folder));
  return names.filter((name) => /(?<!\.test|\.d)\.ts$/.test(name)).map((name) => join(root, folder, name));
}

export async function build(): Promise<void> {
  await Promise.all([
    esbuild({
      entryPoints: [join(root, 'src/main/index.ts')],
      outfile: join(out, 'main/index.js'),
      bundle: true,
      platform: 'node',
      format: 'esm',
      target: 'node24',
      sourcemap: 'linked',
      banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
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
      entryPoints: await scripts('src/bridges'),
      outdir: join(out, 'bridges'),
      bundle: true,
      format: 'iife',
      target: 'safari16',
    }),
    vite({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' }),
  ]);
}

if (import.meta.main) await build();
