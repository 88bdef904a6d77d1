import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [
    {
      name: 'build without keys',
      // Most tests expect all plugins to come with the application, also when this release fetches them.
      load: (id) =>
        id.endsWith('/src/main/base/releaseSettings.ts')
          ? `export const contentServer = { host: '', keys: [] };
             export const pluginServer = { host: '', catalogSigningKeys: {}, packageSigningKeys: {} };`
          : null,
    },
  ],
  test: {
    setupFiles: ['test/steadySeed.ts'],
    include: ['{src,links,art,scripts}/**/*.test.{ts,tsx}'],
    // These speak with a program that only `npm run agents` fetches.
    exclude: process.env.VANTREL_REAL_AGENTS ? [] : ['src/**/real*.test.ts'],
    // A test that hangs is found all the same; one on a busy machine is given its time.
    testTimeout: 300_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 10_000 } },
  },
});
