import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { assertApplicationResourceIdentity } from '../../src/main/applicationRuntime/deliveredPackage.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { verifyProactiveContentResources } from '../../src/main/companion/deliveredContent.ts';
import { remoteOptionalPluginIds } from '../../src/main/plugins/base/builtinManifests.ts';
import { requireDistributionEntry } from '../../src/main/plugins/base/distribution.ts';
import type { InstalledPluginSnapshot } from '../../src/main/plugins/base/installedPlugin.ts';
import {
  resolveApplicationResources,
  resolveVerifiedFeatureResources,
} from '../../src/main/plugins/packages/installedResources.ts';
import {
  applicationResourceSpecs,
  isReviewedApplicationPlugin,
  isReviewedFeaturePlugin,
} from '../../src/main/plugins/packages/resources.ts';
import type { ApplicationRuntimeId } from '../../src/shared/applicationRuntime.ts';
import { payloadOf } from './payloads.ts';

/** Packs a plugin and writes its files as the installer does. */
async function install(pluginId: string) {
  const packageDirectory = temporaryFolder();
  for (const { path, bytes } of await payloadOf(pluginId, '0.6.0')) {
    mkdirSync(dirname(join(packageDirectory, path)), { recursive: true });
    writeFileSync(join(packageDirectory, path), bytes);
  }
  const manifest = { ...requireDistributionEntry(pluginId).targetManifest, version: '0.6.0' };
  const current = { pluginId, manifest, packageDirectory, installId: 'i1', version: '0.6.0' };
  const installed = { pluginId, current } as InstalledPluginSnapshot;
  const resolve = () => {
    if (isReviewedFeaturePlugin(pluginId)) {
      return resolveVerifiedFeatureResources(pluginId, installed, (folder) =>
        verifyProactiveContentResources(folder, []),
      );
    }
    const runtimeId = pluginId.replace('application.', '') as ApplicationRuntimeId;
    return resolveApplicationResources({
      pluginId,
      bundledAdapterResourcePath: '/bundled',
      allowBundledFallback: false,
      readInstalledPlugin: async () => installed,
      assertIdentity: (files) =>
        assertApplicationResourceIdentity({ runtimeId, expectedExtensionVersion: '0.1.0' }, files),
    });
  };
  return { packageDirectory, current, resolve };
}

const reviewed = remoteOptionalPluginIds.filter((id) => isReviewedApplicationPlugin(id) || isReviewedFeaturePlugin(id));

test('every plugin that we pack is believed, and tells where its resources lie', async () => {
  const found = new Map<string, unknown>();
  for (const id of reviewed) {
    const { resolve, packageDirectory } = await install(id);
    const { source, ...rest } = await resolve();
    expect([id, source]).toEqual([id, 'verified-plugin']);
    found.set(id, JSON.parse(JSON.stringify(rest).replaceAll(packageDirectory, '')));
  }
  expect(found.size).toBe(19);
  expect(found.get('application.wps')).toMatchObject({
    pluginVersion: '0.6.0',
    installId: 'i1',
    rootDirectory: '/payload/application-resources/wps',
    adapterResourcePath: '/payload/application-resources/wps/source',
  });
  const root = '/payload/feature-resources/builtin.rest-screen';
  expect(found.get('builtin.rest-screen')).toMatchObject({ rootDirectory: root, resourceFiles: { length: 22 } });
  expect(found.get('agent.codex')).toMatchObject({ rootDirectory: null, resourceBytes: 0 });
});

const edit = (name: string, from: string, to: string) => (root: string) => {
  const text = readFileSync(join(root, name), 'utf8');
  expect(text).toContain(from);
  writeFileSync(join(root, name), text.replace(from, to));
};
const put = (name: string, content: string | Uint8Array) => (root: string) => writeFileSync(join(root, name), content);
const images = 'feature-resources/builtin.rest-screen/assets/characters/mossbell/rest-screen';
const dizzy = 'feature-resources/builtin.interaction-packs/assets/pet-dizzy';
const content = 'feature-resources/builtin.proactive-companion/content';
const browser = 'application-resources/browser/manifest.json';

test.each<[pluginId: string, refusal: RegExp, damage: (payload: string) => void]>([
  ['builtin.rest-screen', /^功能资源目录包含遗漏或额外内容：.*rest-screen$/, put(`${images}/.DS_Store`, '')],
  [
    'builtin.rest-screen',
    /^功能资源目录包含遗漏或额外内容：.*rest-screen$/,
    (root) => rmSync(join(root, images, 'side-v01.png')),
  ],
  ['builtin.rest-screen', /^功能资源不是受限大小的普通文件：.*side-v01.png$/, put(`${images}/side-v01.png`, '')],
  ['builtin.rest-screen', /^角色素材不是有效 PNG：.*side-v01.png$/, put(`${images}/side-v01.png`, 'GIF89a')],
  [
    'builtin.interaction-packs',
    /^功能资源目录不是安全目录：.*pet-dizzy$/,
    (root) => {
      renameSync(join(root, dizzy), join(root, 'elsewhere'));
      symlinkSync(join(root, 'elsewhere'), join(root, dizzy));
    },
  ],
  [
    'builtin.proactive-companion',
    /^主动陪伴内容包或来源记录校验失败$/,
    edit(`${content}/tap-replies/fallback-v1.json`, '"en"', '"fr"'),
  ],
  [
    'builtin.proactive-companion',
    /^主动陪伴内容包或来源记录校验失败$/,
    edit(`${content}/quotes/stable-signing-keys-v1.json`, '[]', '[{"keyId":"mallory","publicKeyPem":""}]'),
  ],
  [
    'builtin.desktop-archive',
    /^builtin.desktop-archive 不允许声明额外功能资源$/,
    (root) => mkdirSync(join(root, 'feature-resources/builtin.desktop-archive'), { recursive: true }),
  ],
  [
    'application.vscode',
    /^应用联动资源文件无效：.*vsix$/,
    put('application-resources/vscode/vantrel-pal-vscode-0.1.0.vsix', Buffer.alloc(8 * 1024 * 1024 + 1)),
  ],
  [
    'application.jetbrains',
    /^application.jetbrains 扩展包不是有效 ZIP 格式$/,
    put('application-resources/jetbrains/vantrel-pal-jetbrains-0.1.0.jar', 'MZ..'),
  ],
  ['application.browser', /^浏览器扩展身份、版本或权限边界不匹配$/, edit(browser, '"alarms"', '"alarms", "tabs"')],
  ['application.browser', /^浏览器扩展身份、版本或权限边界不匹配$/, edit(browser, 'MIIBIjANBg', 'MIIBIjANBh')],
  ['application.browser', /^application.browser 资源清单无效$/, put(browser, '[]')],
  [
    'application.obsidian',
    /^Obsidian 插件身份或桌面权限边界不匹配$/,
    edit('application-resources/obsidian/manifest.json', '0.1.0', '0.2.0'),
  ],
  [
    'application.blender',
    /^Blender 扩展身份、版本或 GPL 许可不匹配$/,
    edit('application-resources/blender/source/blender_manifest.toml', 'SPDX:GPL-3.0-or-later', 'SPDX:MIT'),
  ],
])('%s is refused: %s', async (pluginId, refusal, damage) => {
  const { packageDirectory, resolve } = await install(pluginId);
  damage(join(packageDirectory, 'payload'));
  await expect(resolve()).rejects.toThrow(refusal);
});

test('only the plugin that was reviewed may bring anything, and the order of its permissions is its own affair', async () => {
  const { current, resolve, packageDirectory } = await install('application.browser');
  edit(browser, '"alarms", "downloads"', '"downloads", "alarms"')(join(packageDirectory, 'payload'));
  expect(await resolve()).toMatchObject({ source: 'verified-plugin' });
  current.manifest = { ...current.manifest, permissions: [] };
  await expect(resolve()).rejects.toThrow('application.browser 已安装插件身份或权限画像不匹配');
});

test('without an installed plugin our own resource is taken, where that is allowed', async () => {
  const resolve = (allowBundledFallback: boolean) =>
    resolveApplicationResources({
      pluginId: 'application.wps',
      bundledAdapterResourcePath: '/bundled',
      allowBundledFallback,
      readInstalledPlugin: async () => null,
      assertIdentity() {},
    });
  expect(await resolve(true)).toEqual({ source: 'bundled', adapterResourcePath: '/bundled' });
  expect(await resolve(false)).toEqual({ source: 'missing', adapterResourcePath: null });
});

test('what a plugin brings for an application is what it owns', () => {
  for (const { pluginId, resourceDirectory } of applicationResourceSpecs) {
    const { stage, bundledResourceRoots } = requireDistributionEntry(pluginId);
    expect([pluginId, stage, bundledResourceRoots]).toEqual([pluginId, 'g8.4', [`resources/${resourceDirectory}`]]);
  }
});
