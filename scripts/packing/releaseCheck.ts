import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { contentServer, pluginServer } from '../../src/main/base/releaseSettings.ts';
import { verifyContentPacks } from '../../src/main/companion/deliveredContent.ts';
import { builtinPluginManifests } from '../../src/main/plugins/base/builtinManifests.ts';
import { isVersionInRange } from '../../src/main/plugins/base/semver.ts';
import { importEd25519PublicKey } from '../../src/main/plugins/packages/signatures.ts';
import { signingKeysOf } from '../../src/main/plugins/packages/trustRoots.ts';
import { Hindrance, root } from '../setup.mjs';

const own = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));

/** Throws for what nobody would notice before the users of a release do. */
export function checkRelease({ version = own.version, texts = join(root, 'resources/content') } = {}): void {
  if (!builtinPluginManifests.every(({ appVersion }) => isVersionInRange(version, appVersion))) {
    throw new Hindrance(
      `No plugin would run in version ${version}. Raise "maxExclusive" in\n` +
        'src/main/plugins/base/builtinManifests.ts, and "version" there as well.',
    );
  }
  refuseWith(
    'src/main/base/releaseSettings.ts takes the name of a server, such as pal.example.org, and public keys, as\n' +
      '"npm run pack" prints them. Never put a private key there: everybody would get it.',
    () => {
      signingKeysOf(pluginServer);
      for (const { publicKeyPem } of contentServer.keys) importEd25519PublicKey(publicKeyPem);
    },
  );
  refuseWith(
    'The pet would say nothing with these texts. After each change in resources/content, call\n' +
      '"npm run content -- TIME COMMIT", with a time such as 2027-01-01T10:00:00Z and all 40 digits of a commit.',
    () => verifyContentPacks(texts),
  );
}

function refuseWith(remedy: string, check: () => void): void {
  try {
    check();
  } catch (error) {
    throw new Hindrance(`${remedy}\n(${(error as Error).message})`);
  }
}
