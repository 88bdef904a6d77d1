/*
 * Answers requests for character pictures under a scheme of its own. The address is first reduced
 * to a plugin and a path from the catalog, then a root folder is chosen, and only then is the disk
 * touched. The roots are the only state that changes: they are set and removed from outside while
 * requests come in, and each request looks its root up anew. Failed checks give 403, while a
 * missing root or an exception gives 404.
 */
import { lstat, readFile } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import {
  type CharacterImagePluginId,
  characterImagePluginForPath,
  isCharacterImagePlugin,
} from '../../shared/characterResources/assets.ts';
import type { SchemeAnswer, SchemeRequest } from '../../shell/desktop.ts';

export const pluginAssetScheme = 'vantrel-plugin-asset';

/** Where the resources of an installed plugin lie, once its package has been verified. */
export interface VerifiedResources {
  source: string;
  pluginId: string;
  rootDirectory: string | null;
}

/**
 * Inclusive: a file of exactly 8 MiB is still served.
 */
const largestImage = 8 * 1024 * 1024;
const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

export const emptyStatusResponse = (status: number): SchemeAnswer => ({
  status,
  headers: { 'Cache-Control': 'no-store' },
  body: null,
});

/** Serves the character pictures that plugins carry, and nothing else of theirs. */
export class PluginAssetProtocolHandler {
  /**
   * By plugin id. A plugin without an entry has no pictures of its own to serve.
   */
  readonly #roots = new Map<string, string>();
  readonly #bundledRendererRoot: string;
  readonly #allowBundledFallback: boolean;

  constructor(given: { bundledRendererRoot: string; allowBundledFallback: boolean }) {
    if (!isAbsolute(given.bundledRendererRoot)) throw new TypeError('角色图片回退根目录必须是绝对路径');
    this.#bundledRendererRoot = resolve(given.bundledRendererRoot);
    this.#allowBundledFallback = given.allowBundledFallback;
  }

  /**
   * Null withdraws the root, so later requests get the fallback or a 404. Invalid resources throw
   * before the map is touched, which leaves an earlier root in place.
   */
  setVerifiedRoot(pluginId: string, resources: VerifiedResources | null): void {
    if (!isCharacterImagePlugin(pluginId)) throw new TypeError('不是经过审核的角色图片插件');
    if (!resources) {
      this.#roots.delete(pluginId);
      return;
    }
    const { source, rootDirectory } = resources;
    const verified = source === 'verified-plugin' && resources.pluginId === pluginId;
    // A relative root would depend on the working directory of the process.
    if (!verified || !rootDirectory || !isAbsolute(rootDirectory)) {
      throw new TypeError('角色图片插件的已验证资源根目录无效');
    }
    this.#roots.set(pluginId, resolve(rootDirectory));
  }

  /** Never rejects: every refusal is a status. */
  async handle(request: SchemeRequest): Promise<SchemeAnswer> {
    if (request.method !== 'GET') return emptyStatusResponse(405);
    try {
      const wanted = wantedImage(request.url);
      if (!wanted) return emptyStatusResponse(403);
      // The fallback replaces a missing root, not a missing file: once a plugin has a root, a
      // picture absent there is a 404 even if the application carries it. With the fallback off
      // this yields false.
      const root = this.#roots.get(wanted.pluginId) ?? (this.#allowBundledFallback && this.#bundledRendererRoot);
      if (!root) return emptyStatusResponse(404);
      // The `await` keeps a rejection inside this `try`, so a file that does not exist ends as 404
      // and not as a rejected promise.
      const image = await readImage(root, wanted.path);
      if (!image) return emptyStatusResponse(403);
      return {
        status: 200,
        headers: {
          'Cache-Control': 'no-store',
          'Content-Length': String(image.length),
          'Content-Type': 'image/png',
          'X-Content-Type-Options': 'nosniff',
        },
        body: image,
      };
    } catch {
      return emptyStatusResponse(404);
    }
  }
}

/** Only paths that the catalog gives to the named plugin pass, so none can lead out of its folder. */
function wantedImage(address: string): { pluginId: CharacterImagePluginId; path: string } | undefined {
  // Throws for a malformed address, which `handle` turns into 404.
  const url = new URL(address);
  const extras = url.username || url.password || url.port || url.search || url.hash;
  if (url.protocol !== `${pluginAssetScheme}:` || extras || !isCharacterImagePlugin(url.host)) return undefined;
  // The decoded path is both compared with the catalog and opened later, so the two cannot differ.
  // A broken escape such as `%ff` throws.
  const path = decodeURIComponent(url.pathname.slice(1));
  return characterImagePluginForPath(path) === url.host ? { pluginId: url.host, path } : undefined;
}

/** The bytes of a real PNG file of a sensible size that no link leads to. */
async function readImage(root: string, path: string): Promise<Buffer | undefined> {
  // For `assets/a/b.png` these are `assets` and `a`. They are checked from the top down, because
  // `lstat` reports a link only in the last part of a path and follows those before it. The root
  // itself is not checked.
  const folders = path.split('/').slice(0, -1);
  for (let depth = 1; depth <= folders.length; depth++) {
    if (!(await lstat(join(root, ...folders.slice(0, depth)))).isDirectory()) return undefined;
  }
  const file = join(root, path);
  const stats = await lstat(file);
  // The size is checked before reading, so that a huge file is not loaded into memory.
  if (!stats.isFile() || stats.size > largestImage) return undefined;
  const bytes = await readFile(file);
  // A file shorter than the signature gives a shorter slice, which is unequal and does not throw.
  return bytes.subarray(0, pngSignature.length).equals(pngSignature) ? bytes : undefined;
}
