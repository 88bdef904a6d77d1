import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    setupFiles: ['test/plainRelease.ts'],
    include: ['test/**/*.test.ts'],
    testTimeout: 300_000,
    hookTimeout: 90_000,
    // Few, since each test starts a whole desktop.
    maxWorkers: 4,
  },
});
