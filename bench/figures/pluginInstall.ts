/*
 * Installs three versions of a large plugin one after another and reports the longest delay of the
 * event loop meanwhile. The packages are made, signed and archived beforehand with a key pair
 * created for this run, which the installer is told to trust for this one plugin.
 */
import { generateKeyPairSync } from 'node:crypto';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { payloadOf } from '../../scripts/packing/payloads.ts';
import { requireDistributionEntry } from '../../src/main/plugins/base/distribution.ts';
import { PluginInstaller } from '../../src/main/plugins/packages/install/installer.ts';
import { archivePackage, signPackage } from '../../src/main/plugins/packages/packing.ts';
import type { FeatureFigure } from '../figure.ts';
import { collectGarbage } from '../processes.ts';

/** The largest plugin. */
const pluginId = 'native-pet.codex-surfaces';

/** Longest pause of the main process during an installation. All movements of the pet stop with it. */
export const pluginInstall: FeatureFigure = {
  name: 'pause for a plugin',
  unit: 'ms',
  goal: { value: 16 },
  async measure() {
    const folder = await mkdtemp(join(tmpdir(), 'bench-plugins-'));
    const maker = { keyId: 'maker', ...generateKeyPairSync('ed25519') };
    const key = { publicKey: maker.publicKey, publicKeySha256: '', allowedPluginIds: [pluginId] };
    const installer = new PluginInstaller({
      rootDirectory: join(folder, 'install'),
      appVersion: '0.5.0',
      platform: 'linux',
      trustedKeys: new Map([[maker.keyId, key]]),
      log: { logError: console.error },
    });
    // The version goes into both the manifest and the payload, and the signature is made over the
    // two before they are archived.
    const pack = async (version: string) => {
      const manifest = { ...requireDistributionEntry(pluginId).targetManifest, version };
      const archive = join(folder, `${version}.vantrel-plugin`);
      await writeFile(archive, await archivePackage(signPackage(manifest, await payloadOf(pluginId, version), maker)));
      return archive;
    };
    // Packing is heavy work in this same process, so all of it has to be over before the monitor
    // is enabled.
    const archives = [await pack('0.5.0'), await pack('0.5.1'), await pack('0.5.2')];
    // Garbage left by the packing could otherwise be collected during an installation and count as
    // its pause.
    collectGarbage();
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    // The first archive goes into an empty folder, the other two come on top of an installed
    // version.
    for (const archive of archives) await installer.installArchive(archive);
    pauses.disable();
    await rm(folder, { recursive: true });
    // The monitor counts in nanoseconds, so 12,000,000 become 12 ms. The maximum covers all three
    // installations.
    return pauses.max / 1e6;
  },
};
