/*
 * Runs the handler against real files in a temporary folder, where `package` plays the installed
 * plugin and `pages` the application's own pictures. A request goes through `ask` to an instance
 * built by `handler`, whose two switches decide which of these folders can serve it. The catalog
 * of picture paths is not replaced here, so the path in `back` has to be listed there for this
 * plugin.
 */
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { PluginAssetProtocolHandler } from './pluginAssetProtocolHandler.ts';

const back = 'assets/characters/brindel/rest-screen/back-v01.png';
const address = `vantrel-plugin-asset://builtin.rest-screen/${back}`;
/**
 * The eight signature bytes and one more, hence the Content-Length of 9 below. The handler looks
 * no further than the signature, so this passes as a picture.
 */
const png = Buffer.from('89504e470d0a1a0a2a', 'hex');

let folder: string;
const inFolder = async (path: string, bytes: Buffer) => {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), bytes);
};

beforeEach(async () => {
  folder = temporaryFolder();
  await inFolder(`package/${back}`, png);
});

function handler({ fallback = false, verified = true } = {}) {
  const images = new PluginAssetProtocolHandler({
    bundledRendererRoot: join(folder, 'pages'),
    allowBundledFallback: fallback,
  });
  const resources = {
    source: 'verified-plugin',
    pluginId: 'builtin.rest-screen',
    rootDirectory: join(folder, 'package'),
  };
  // Without this call the plugin has no root, and only the fallback can answer.
  if (verified) images.setVerifiedRoot('builtin.rest-screen', resources);
  return images;
}
const ask = (images: PluginAssetProtocolHandler, url = address, method = 'GET') => images.handle({ method, url });

test('a running plugin shows its own pictures, and only those', async () => {
  const images = handler();
  expect(await ask(images)).toEqual({
    status: 200,
    headers: {
      'Cache-Control': 'no-store',
      'Content-Length': '9',
      'Content-Type': 'image/png',
      'X-Content-Type-Options': 'nosniff',
    },
    body: png,
  });
  // `%61` is an escaped `a`: the path is decoded before it is looked up in the catalog.
  expect(await ask(images, address.replace('back', 'b%61ck'))).toMatchObject({ status: 200 });

  // This file exists, so its 403 below shows that the catalog decides and not the disk.
  await inFolder('package/assets/characters/brindel/rest-screen/unlisted-v01.png', png);
  // The 403s come from the checks of the address, the 404s from exceptions: `%ff` cannot be
  // decoded, and `side` has no file. `replace` changes only the first match, so the first case
  // alters the host and keeps the path.
  for (const [url, status] of [
    [address.replace('rest-screen/', 'interaction-packs/'), 403],
    [address.replace('back', 'unlisted'), 403],
    [address.replace('//', '//me@'), 403],
    [`${address}?again`, 403],
    [`${address}#top`, 403],
    [address.replace('vantrel-plugin-asset', 'https'), 403],
    [address.replace('back', '%ff'), 404],
    [address.replace('back', 'side'), 404],
  ] as const) {
    expect(await ask(images, url), url).toEqual({ status, headers: { 'Cache-Control': 'no-store' }, body: null });
  }
  expect(await ask(images, address, 'POST')).toMatchObject({ status: 405 });
});

test('without a plugin the pictures come from the application itself, where that is allowed', async () => {
  await inFolder(`pages/${back}`, png);
  expect(await ask(handler({ verified: false }))).toMatchObject({ status: 404 });
  expect(await ask(handler({ verified: false, fallback: true }))).toMatchObject({ status: 200 });
  const stopped = handler();
  stopped.setVerifiedRoot('builtin.rest-screen', null);
  expect(await ask(stopped)).toMatchObject({ status: 404 });
});

test('what is no honest picture is refused', async () => {
  const images = handler();
  const limit = 8 * 1024 * 1024;
  // `Buffer.concat` pads with zeros up to the given length, so the first two cases lie exactly at
  // the limit and one byte above it. Seven bytes are one short of the signature.
  for (const [bytes, status] of [
    [Buffer.concat([png], limit), 200],
    [Buffer.concat([png], limit + 1), 403],
    [Buffer.from('GIF89a, a fine picture'), 403],
    [png.subarray(0, 7), 403],
  ] as const) {
    await inFolder(`package/${back}`, bytes);
    expect(await ask(images)).toMatchObject({ status });
  }

  await inFolder(`package/${back}`, png);
  // The picture, its folder and the topmost folder each become a link to unchanged content, so
  // only the link can cause the 403.
  for (const path of [back, dirname(back), 'assets']) {
    const [place, elsewhere] = [join(folder, 'package', path), join(folder, 'elsewhere')];
    await rename(place, elsewhere);
    await symlink(elsewhere, place);
    expect(await ask(images), path).toMatchObject({ status: 403 });
    await rm(place);
    await rename(elsewhere, place);
  }
  // With everything moved back the same handler answers again, as it keeps no refusal.
  expect(await ask(images)).toMatchObject({ status: 200 });
});

test('only the verified package of an image plugin becomes a root', () => {
  const images = handler({ verified: false });
  const resources = { source: 'verified-plugin', pluginId: 'builtin.rest-screen', rootDirectory: folder };
  // The id is checked before the null, so even removing a root throws for another plugin.
  expect(() => images.setVerifiedRoot('builtin.desktop-archive', null)).toThrow('不是经过审核的角色图片插件');
  // Each override breaks one condition and leaves the other two met.
  for (const wrong of [{ source: 'bundled' }, { pluginId: 'builtin.interaction-packs' }, { rootDirectory: 'here' }]) {
    expect(() => images.setVerifiedRoot('builtin.rest-screen', { ...resources, ...wrong })).toThrow('根目录无效');
  }
});
