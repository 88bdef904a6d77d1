import { join } from 'node:path';
import { defineConfig } from 'vite';

const root = join(import.meta.dirname, 'src/renderer');
const page = (name: string) => join(root, `${name}.html`);

export default defineConfig({
  root,
  base: './',
  build: {
    outDir: join(import.meta.dirname, 'out/renderer'),
    emptyOutDir: true,
    target: 'safari16',
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    rolldownOptions: { input: [page('index'), page('drop'), page('settings'), page('conversation'), page('rest')] },
  },
});
