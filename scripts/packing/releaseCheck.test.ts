import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { contentServer, pluginServer } from '../../src/main/base/releaseSettings.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { root } from '../setup.mjs';
import { keysIn, settingsWith } from './keys.ts';
import { checkRelease } from './releaseCheck.ts';

vi.mock('../../src/main/base/releaseSettings.ts', () => ({ contentServer: {}, pluginServer: {} }));

const reset = () => {
  Object.assign(contentServer, { host: '', keys: [] });
  Object.assign(pluginServer, { host: '', catalogSigningKeys: {}, packageSigningKeys: {} });
};
reset();
afterEach(reset);

test('a version that no plugin knows is told', () => {
  checkRelease();
  expect(() => checkRelease({ version: '7.0.0' })).toThrow('No plugin would run in version 7.0.0');
});

test('a server that is none and a private key in the wrong place are told', () => {
  const keys = keysIn(temporaryFolder(), new Date());
  Object.assign(pluginServer, settingsWith(keys), { host: 'https://pal.example.org' });
  expect(() => checkRelease()).toThrow('the name of a server, such as pal.example.org');
  pluginServer.host = 'pal.example.org';
  checkRelease();
  const publicKeyPem = keys.catalog.privateKey.export({ type: 'pkcs8', format: 'pem' });
  Object.assign(contentServer, { keys: [{ keyId: 'texts', publicKeyPem }] });
  expect(() => checkRelease()).toThrow('Never put a private key there');
});

test('a text that was changed without its digest is told', () => {
  const folder = temporaryFolder();
  cpSync(join(root, 'resources/content'), folder, { recursive: true });
  const path = join(folder, 'tap-replies/fallback-v1.json');
  writeFileSync(path, readFileSync(path, 'utf8').replace('"en": "', '"en": "Oh! '));
  expect(() => checkRelease({ texts: folder })).toThrow('npm run content');
});
