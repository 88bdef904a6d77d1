import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { contentServer, pluginServer } from '../../src/main/base/releaseSettings.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { root } from '../setup.mjs';
import { keysIn, settingsWith } from './keys.ts';
import { checkRelease, checkTexts } from './releaseCheck.ts';

vi.mock('../../src/main/base/releaseSettings.ts', () => ({ contentServer: {}, pluginServer: {} }));

const none = { content: { host: '', keys: [] }, plugins: { host: '', catalogSigningKeys: {}, packageSigningKeys: {} } };
const reset = () => {
  Object.assign(contentServer, none.content);
  Object.assign(pluginServer, none.plugins);
};
reset();
afterEach(reset);

test('this release can be built, and one that would spoil something cannot', () => {
  checkRelease();
  expect(() => checkRelease('0.6.0')).toThrow('No plugin would run in version 0.6.0');

  const keys = keysIn(temporaryFolder(), new Date());
  Object.assign(pluginServer, settingsWith(keys), { host: 'https://pal.example.org' });
  expect(() => checkRelease()).toThrow('is not the name of a server');
  pluginServer.host = 'pal.example.org';
  checkRelease();

  const publicKeyPem = keys.catalog.privateKey.export({ type: 'pkcs8', format: 'pem' });
  Object.assign(contentServer, { host: 'pal.example.org', keys: [{ keyId: 'texts', publicKeyPem }] });
  expect(() => checkRelease()).toThrow('texts in src/main/base/releaseSettings.ts is not a public Ed25519 key');
});

test('a text that was changed without its digest is not packed', () => {
  const folder = temporaryFolder();
  cpSync(join(root, 'resources/content'), folder, { recursive: true });
  checkTexts(folder);
  const path = join(folder, 'tap-replies/fallback-v1.json');
  writeFileSync(path, readFileSync(path, 'utf8').replace('"en": "', '"en": "Oh! '));
  expect(() => checkTexts(folder)).toThrow('npm run content');
});
