/*
 * Checks the validation of the configured signing keys with two Ed25519 pairs made anew for each
 * run. One complete settings object must pass, and each refusal case replaces a single field of it
 * and expects one message.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import type { PluginServer } from '../../base/releaseSettings.ts';
import { remoteOptionalPluginIds } from '../base/builtinManifests.ts';
import { fingerprintOf } from './signatures.ts';
import { signingKeysOf, validateProductTrustRoots } from './trustRoots.ts';

const makeKey = () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const pem = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  const secret = privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
  return { secret, publicKeyPem: pem, publicKeySha256: fingerprintOf(publicKey) };
};
/**
 * `secret` is split off because the schema is strict: left in `one`, it would fail every case as
 * an unknown field.
 */
const { secret, ...one } = makeKey();
const { secret: _, ...other } = makeKey();
const allowedPluginIds = [...remoteOptionalPluginIds];
const settings: PluginServer = {
  host: 'localhost:8443',
  catalogSigningKeys: { catalog: one },
  packageSigningKeys: { packages: { ...other, allowedPluginIds } },
};

test('settings without keys switch the server off, and complete ones switch it on', () => {
  const none = { host: '', catalogSigningKeys: {}, packageSigningKeys: {} };
  expect(signingKeysOf(none).catalogSigningKeys.size).toBe(0);
  // The count follows `remoteOptionalPluginIds`, so a longer or shorter list needs another number
  // here.
  expect(signingKeysOf(settings).packageSigningKeys.get('packages')?.allowedPluginIds).toHaveLength(21);
  expect(() =>
    validateProductTrustRoots(
      { schemaVersion: 1, catalogSigningKeys: {}, packageSigningKeys: {} },
      { requireConfigured: true },
    ),
  ).toThrow('正式插件目录与插件包公钥尚未配置');
});

// The fields that a case does not replace stay valid, so the checks before the intended one pass.
// With `other` as the catalog key as well, its fingerprint is recorded first for `catalog`, and
// the repetition is then reported for `packages`. The host `plugins.test/x` fails because its
// parsed host is only `plugins.test`.
test.each<[string, Partial<PluginServer>]>([
  ['正式插件公钥配置结构无效', { catalogSigningKeys: { '-': one } }],
  ['正式插件目录与插件包公钥必须同时配置或同时留空', { packageSigningKeys: {} }],
  ['正式插件签名公钥无效：catalog', { catalogSigningKeys: { catalog: { ...one, publicKeyPem: secret } } }],
  [
    '正式插件签名公钥无效：catalog',
    { catalogSigningKeys: { catalog: { ...one, publicKeySha256: other.publicKeySha256 } } },
  ],
  ['正式插件签名公钥无效：packages', { catalogSigningKeys: { catalog: other } }],
  [
    '插件包公钥必须只绑定不重复的已审核远程插件 ID',
    { packageSigningKeys: { packages: { ...other, allowedPluginIds: ['system.pet-shell'] } } },
  ],
  [
    '正式插件包公钥没有覆盖完整的已审核远程插件集合',
    { packageSigningKeys: { packages: { ...other, allowedPluginIds: allowedPluginIds.slice(1) } } },
  ],
  ['正式插件分发服务器名无效', { host: '' }],
  ['正式插件分发服务器名无效', { host: 'plugins.test/x' }],
])('a build is refused: %s', (message, change) => {
  expect(() => signingKeysOf({ ...settings, ...change })).toThrow(message);
});
