import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['test/desktops/*.check.ts'],
    testTimeout: 180_000,
    hookTimeout: 90_000,
    // All tests share one desktop.
    fileParallelism: false,
  },
});
