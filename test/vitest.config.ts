import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['test/**/*.test.ts'],
    testTimeout: 300_000,
    hookTimeout: 90_000,
    // Each test has a whole desktop of its own.
    maxWorkers: 4,
  },
});
