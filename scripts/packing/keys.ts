import { createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { type PluginServer, pluginServer } from '../../src/main/base/releaseSettings.ts';
import { remoteOptionalPluginIds } from '../../src/main/plugins/base/builtinManifests.ts';
import type { SigningKey } from '../../src/main/plugins/packages/packing.ts';
import { fingerprintOf } from '../../src/main/plugins/packages/signatures.ts';
import { Hindrance, root } from '../setup.mjs';

/** The private keys that sign the catalog and the packages. They are kept outside of the project. */
export interface MakerKeys {
  catalog: SigningKey;
  package: SigningKey;
}

const kinds = ['catalog', 'package'] as const;

/** Reads the newest keys in the folder, and creates those that are missing. `site` is the folder of the web server. */
export function keysIn(folder: string, now: Date, site = root): MakerKeys {
  if ([root, site].some((open) => !relative(realPathOf(open), realPathOf(folder)).startsWith('..'))) {
    throw new Hindrance('Keep the keys outside of the project and of SITE, or everybody gets them.');
  }
  const [catalog, packages] = kinds.map((kind) => keyIn(folder, kind) ?? makeKey(folder, kind, now)) as [
    SigningKey,
    SigningKey,
  ];
  return { catalog, package: packages };
}

/** `realpath` that also takes a path that does not exist yet. */
const realPathOf = (path: string): string =>
  existsSync(path) ? realpathSync(path) : join(realPathOf(dirname(path)), basename(path));

function keyIn(folder: string, kind: string): SigningKey | undefined {
  const names = existsSync(folder) ? readdirSync(folder).sort() : [];
  const newest = names.findLast((name) => name.startsWith(`vantrel-${kind}-`) && name.endsWith('.pem'));
  if (!newest) return undefined;
  return { keyId: basename(newest, '.pem'), privateKey: createPrivateKey(readFileSync(join(folder, newest))) };
}

function makeKey(folder: string, kind: string, now: Date): SigningKey {
  const today = `vantrel-${kind}-${now.toISOString().slice(0, 10)}-v`;
  const known = Object.keys({ ...pluginServer.catalogSigningKeys, ...pluginServer.packageSigningKeys });
  // Under the name of another one it would take its place, and what that one has signed would be refused.
  const keyId = today + (known.filter((id) => id.startsWith(today)).length + 1);
  const { privateKey } = generateKeyPairSync('ed25519');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, `${keyId}.pem`), privateKey.export({ type: 'pkcs8', format: 'pem' }), {
    mode: 0o600,
    flag: 'wx',
  });
  return { keyId, privateKey };
}

/** The settings with which the application trusts these keys as well. */
export function settingsWith(keys: MakerKeys): PluginServer {
  const shown = ({ privateKey }: SigningKey) => {
    const publicKey = createPublicKey(privateKey);
    return {
      publicKeyPem: publicKey.export({ type: 'spki', format: 'pem' }).toString(),
      publicKeySha256: fingerprintOf(publicKey),
    };
  };
  return {
    host: pluginServer.host,
    catalogSigningKeys: { ...pluginServer.catalogSigningKeys, [keys.catalog.keyId]: shown(keys.catalog) },
    packageSigningKeys: {
      ...pluginServer.packageSigningKeys,
      [keys.package.keyId]: { ...shown(keys.package), allowedPluginIds: [...remoteOptionalPluginIds].sort() },
    },
  };
}
