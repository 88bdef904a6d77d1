import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { contentServer, pluginServer } from '../../src/main/base/releaseSettings.ts';
import { verifyContentPacks } from '../../src/main/companion/deliveredContent.ts';
import { builtinPluginManifests } from '../../src/main/plugins/base/builtinManifests.ts';
import { isVersionInRange } from '../../src/main/plugins/base/semver.ts';
import { importEd25519PublicKey } from '../../src/main/plugins/packages/signatures.ts';
import { signingKeysOf } from '../../src/main/plugins/packages/trustRoots.ts';
import { Hindrance, root } from '../setup.mjs';

const settings = 'src/main/base/releaseSettings.ts';

/** Throws for a release with which the pet would not start, lose its plugins, or give away a private key. */
export function checkRelease(version: string = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version) {
  if (!builtinPluginManifests.every(({ appVersion }) => isVersionInRange(version, appVersion))) {
    throw new Hindrance(
      `No plugin would run in version ${version}. Raise "maxExclusive" in src/main/plugins/base/builtinManifests.ts,\n` +
        'and "version" there as well. Whoever has plugins must then update each of them.',
    );
  }
  const { catalogSigningKeys, packageSigningKeys } = pluginServer;
  const servers = [
    [contentServer.host, contentServer.keys.length],
    [pluginServer.host, Object.keys({ ...catalogSigningKeys, ...packageSigningKeys }).length],
  ] as const;
  for (const [host, keys] of servers) {
    if (!keys || (host && URL.parse(`https://${host}/`)?.host === host)) continue;
    throw new Hindrance(`The host "${host}" in ${settings} is not the name of a server, such as pal.example.org.`);
  }
  for (const { keyId, publicKeyPem } of contentServer.keys) {
    try {
      // A private key would do as well, and everybody would get it.
      importEd25519PublicKey(publicKeyPem);
    } catch {
      throw new Hindrance(`${keyId} in ${settings} is not a public Ed25519 key. Never put a private one there.`);
    }
  }
  signingKeysOf(pluginServer);
}

/** Throws for texts with which the pet would say nothing at all. */
export function checkTexts(folder = join(root, 'resources/content')): void {
  try {
    verifyContentPacks(folder);
  } catch (error) {
    throw new Hindrance(
      `The pet would say nothing with what stands in resources/content:\n${(error as Error).message}\n` +
        'After each change there, "npm run content -- TIME COMMIT" has to follow, with a time such as\n' +
        '2027-01-01T10:00:00Z and all 40 digits of a commit.',
    );
  }
}
