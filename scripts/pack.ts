/**
 * `npm run pack -- KEYS SITE [PLUGIN@VERSION …]` packs all plugins that can be downloaded, and signs them with the keys
 * in the folder KEYS, creating those that are missing. A web server has to serve SITE as `/updates/plugins/v1/`.
 * `npm run pack -- KEYS SITE --sign` only signs the catalog again, which is valid for a day.
 */
import { isDeepStrictEqual } from 'node:util';
import { pluginServer } from '../src/main/base/releaseSettings.ts';
import { remoteOptionalPluginIds } from '../src/main/plugins/base/builtinManifests.ts';
import { isSemver } from '../src/main/plugins/base/semver.ts';
import { keysIn, settingsWith } from './packing/keys.ts';
import { checkRelease } from './packing/releaseCheck.ts';
import { Site } from './packing/site.ts';
import { Hindrance, run, say } from './setup.mjs';

await run(async () => {
  const [keyFolder, siteFolder, ...wishes] = process.argv.slice(2);
  if (!keyFolder || !siteFolder) throw new Hindrance('npm run pack -- KEYS SITE [PLUGIN@VERSION …]');
  const now = new Date();
  const keys = keysIn(keyFolder, now, siteFolder);
  const settings = settingsWith(keys);
  if (!pluginServer.host || !isDeepStrictEqual(settings, pluginServer)) {
    console.log(`\nexport const pluginServer: PluginServer = ${JSON.stringify(settings, null, 2)};\n`);
    throw new Hindrance(
      'No pet knows these keys yet. Put the lines above into src/main/base/releaseSettings.ts, with the name of your server.' +
        (pluginServer.host &&
          '\nEarlier releases will never know them. Go on with the former keys as long as people use those.'),
    );
  }
  checkRelease();
  const site = new Site(siteFolder, keys);
  const isSigning = wishes.join() === '--sign';
  const { plugins, expiresAt } = isSigning
    ? site.sign(now.getTime())
    : await site.pack(versionsIn(wishes), now.getTime());
  for (const { manifest, artifact } of plugins) say(`${manifest.id} ${manifest.version}: ${artifact.bytes} bytes`);
  say(`The catalog holds until ${expiresAt}. This sets a new one: npm run pack -- ${keyFolder} ${siteFolder} --sign`);
  return 0;
});

function versionsIn(wishes: readonly string[]): Map<string, string> {
  return new Map(
    wishes.map((wish) => {
      const [id = '', version = ''] = wish.split('@');
      if (remoteOptionalPluginIds.includes(id) && isSemver(version)) return [id, version];
      throw new Hindrance(`${wish} is no plugin with a version, such as agent.codex@0.5.1.`);
    }),
  );
}
