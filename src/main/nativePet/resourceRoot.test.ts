/*
 * Checks which source of pets is chosen and which deliveries are refused. `delivery` copies the
 * shipped pets into a temporary package and supplies simple plugin functions around it, which
 * together form a valid installation. A test then changes one thing, such as a function, a file or
 * the plugin's manifest, and calls `resolve`. This way the checks of the file tree are exercised
 * through the public entry point.
 */
import { appendFileSync, cpSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { type PluginPackages, resolveNativePetResourceRoot } from './resourceRoot.ts';

const shipped = join(import.meta.dirname, '../../../resources/native-pets');

/** An installed plugin that contains our pets. */
function delivery() {
  const packageDirectory = temporaryFolder();
  const root = join(packageDirectory, 'payload/native-pets');
  cpSync(shipped, root, { recursive: true });
  const pluginId = 'native-pet.codex-surfaces';
  // The simple profile function returns `kind`, so `reviewed` matches the expected value and
  // another word does not. The object is handed out by reference, which lets a test change it
  // after `delivery` has returned.
  const current = { pluginId, manifest: { kind: 'reviewed' }, packageDirectory, installId: 'i1', version: '1.2.0' };
  const plugins: PluginPackages = {
    readInstalledPlugin: async () => ({ pluginId, current }),
    requireDistributionEntry: () => ({ targetManifest: {}, targetManifestSecurityProfileSha256: 'reviewed' }),
    computeManifestSecurityProfile: (manifest) => (manifest as { kind: string }).kind,
    generateReviewedEntryModule: () => Buffer.from('export {}'),
  };
  const resolve = (allowBundledFallback = true) =>
    resolveNativePetResourceRoot({ bundledRootDirectory: shipped, allowBundledFallback, plugins });
  return { root, current, plugins, resolve };
}

test('pets come from the installed plugin, or from the application where that is allowed', async () => {
  const { plugins, resolve, root } = delivery();
  expect(await resolve()).toMatchObject({ source: 'verified-plugin', rootDirectory: root, pluginVersion: '1.2.0' });
  // `resolve` uses this same object at each call, so the new function takes effect at once.
  plugins.readInstalledPlugin = async () => null;
  expect(await resolve()).toEqual({ source: 'bundled', rootDirectory: shipped });
  expect(await resolve(false)).toEqual({ source: 'missing', rootDirectory: null });
});

test('a delivery with one byte, file or link too many is refused with the reason', async () => {
  // Takes the file and the change first and returns a function that waits for the root, because
  // the folder is only created in the loop below.
  const edit = (name: string, change: (text: string) => string) => (root: string) =>
    writeFileSync(join(root, name), change(readFileSync(join(root, name), 'utf8')));
  // The messages also fix the order of the checks. One more byte in the picture is reported as a
  // wrong length, because the length is compared before the digest. The spritesheet has no length
  // in the manifest, so the same damage shows up as a wrong digest. `other-web` is still a
  // well-formed file name, but lacks the prefix `mossbell-`.
  const damages: [reason: RegExp, damage: (root: string) => void][] = [
    [/^原生宠物资源目录包含遗漏或额外内容：.*mossbell$/, (root) => writeFileSync(join(root, 'mossbell/.DS_Store'), '')],
    [
      /^原生宠物资源目录无效：.*mossbell\/web$/,
      (root) => {
        // The content stays complete and reachable through the link, so the link itself is the
        // reason for the refusal.
        renameSync(join(root, 'mossbell/web'), join(root, '../web'));
        symlinkSync(join(root, '../web'), join(root, 'mossbell/web'));
      },
    ],
    [
      /^原生宠物资源文件无效：.*pet.json$/,
      (root) => {
        // The link leads to identical bytes, so a digest alone would not notice it.
        rmSync(join(root, 'mossbell/local/pet.json'));
        symlinkSync(join(shipped, 'mossbell/local/pet.json'), join(root, 'mossbell/local/pet.json'));
      },
    ],
    [
      /^brindelkit的Web资源长度与清单不一致$/,
      (root) => appendFileSync(join(root, 'brindelkit/web/brindelkit-web-1536x1872.png'), 'x'),
    ],
    [
      /^原生宠物资源哈希不匹配：mossbell\/local\/spritesheet.webp$/,
      (root) => appendFileSync(join(root, 'mossbell/local/spritesheet.webp'), 'x'),
    ],
    [/^mossbell的原生宠物资源清单无效$/, edit('mossbell/manifest.json', (text) => text.replace('{', '{"comment":"",'))],
    [
      /^mossbell的原生宠物身份或文件声明无效$/,
      edit('mossbell/manifest.json', (text) => text.replace('mossbell-web', 'other-web')),
    ],
  ];
  for (const [reason, damage] of damages) {
    // A new copy for each case, so that damages do not add up.
    const { root, resolve } = delivery();
    damage(root);
    // The bundled pets are allowed here, so this also shows that they do not replace a bad plugin.
    // The second argument names the case that failed.
    await expect(resolve(), String(reason)).rejects.toThrow(reason);
  }
  const { current, resolve } = delivery();
  current.manifest.kind = 'changed';
  await expect(resolve()).rejects.toThrow('已安装插件不是经过审核的原生宠物资源插件');
});
