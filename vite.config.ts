import { join } from 'node:path';
import { defineConfig } from 'vite';
import { windowKinds } from './src/shared/channels/row.ts';

const root = join(import.meta.dirname, 'src/renderer');

export default defineConfig({
  root,
  base: './',
  build: {
    outDir: join(import.meta.dirname, 'out/renderer'),
    emptyOutDir: true,
    target: 'safari16',
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    rolldownOptions: { input: Object.values(windowKinds).map(({ page }) => join(root, page)) },
  },
});
