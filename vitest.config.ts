import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    setupFiles: ['test/steadySeed.ts', 'test/plainRelease.ts'],
    include: ['{src,links,art,scripts}/**/*.test.{ts,tsx}'],
    // These speak with a program that only `npm run agents` fetches.
    exclude: process.env.VANTREL_REAL_AGENTS ? [] : ['src/**/real*.test.ts'],
    // A test that hangs is found all the same; one on a busy machine is given its time.
    testTimeout: 300_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 10_000 } },
  },
});
