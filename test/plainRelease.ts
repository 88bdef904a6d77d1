import { vi } from 'vitest';

/** Tests expect all plugins and texts to come with the application, also when this release fetches them. */
vi.mock('../src/main/base/releaseSettings.ts', () => ({
  contentServer: { host: '', keys: [] },
  pluginServer: { host: '', catalogSigningKeys: {}, packageSigningKeys: {} },
}));
