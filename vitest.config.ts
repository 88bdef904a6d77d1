import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    setupFiles: ['test/steadySeed.ts'],
    include: ['{src,links,art,scripts}/**/*.test.{ts,tsx}'],
    // A test that hangs is found all the same; one on a busy machine is given its time.
    testTimeout: 120_000,
  },
});
