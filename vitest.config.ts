import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: { include: ['{src,art,scripts}/**/*.test.{ts,tsx}'] },
});
