/*
 * Compares the files of one application's package with the identity and version this program
 * expects, and throws an `AdapterError` at the first mismatch. The runtime id selects the checks:
 * browser and Obsidian manifests are matched against a schema, editor and Blender archives by
 * their first bytes, and Blender's TOML manifest by texts it must contain. It works on bytes in
 * memory, so nothing is unpacked or written.
 */
import { hash } from 'node:crypto';
import { z } from 'zod';
import { decodeBase64 } from '../base/base64.ts';
import type { ApplicationRuntimeAdapter } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { blenderExtensionId } from './blender/extensionPackage.ts';
import { browserPermissions, exactly } from './browser/extensionPackage.ts';
import { pinnedBrowserExtensionOrigin } from './browser/identity.ts';
import { obsidianManifest } from './obsidianAdapter.ts';

/** The browser makes the address of an extension from its key: sixteen bytes of a digest, in letters from a to p. */
function originOf(key: string): string {
  const bytes = decodeBase64(key);
  // The digest comes as hex, so 32 digits are its first sixteen bytes. Without decoded bytes the
  // address has no letters at all.
  const digits = bytes ? hash('sha256', bytes).slice(0, 32) : '';
  // Each hex digit is an index into the letters: a digest that begins with `3c` gives `dm`.
  const letters = [...digits].map((digit) => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]);
  return `chrome-extension://${letters.join('')}/`;
}

const browserManifest = z.object({
  manifest_version: z.literal(3),
  key: z.string().refine((key) => originOf(key) === pinnedBrowserExtensionOrigin),
  permissions: browserPermissions,
  optional_host_permissions: exactly(['https://*/*', 'http://localhost/*', 'http://127.0.0.1/*']),
  options_page: z.literal('options.html'),
  background: z.object({ service_worker: z.literal('service-worker.js') }),
});

/**
 * Throws unless these are our files for this application, since they can come from a downloaded plugin. Those for the
 * terminal and WPS are checked when they are used.
 */
export function assertApplicationResourceIdentity(
  { runtimeId, expectedExtensionVersion }: Pick<ApplicationRuntimeAdapter, 'runtimeId' | 'expectedExtensionVersion'>,
  files: ReadonlyMap<string, Buffer>,
): void {
  const pluginId = `application.${runtimeId}`;
  const assertManifest = (schema: z.ZodObject, complaint: string) => {
    const manifest = parseRecord(`${pluginId} 资源清单无效`, files.get('manifest.json'));
    // The version is added here because it comes with the adapter, while the rest of each schema
    // is fixed.
    const ours = schema.extend({ version: z.literal(expectedExtensionVersion) });
    if (!ours.safeParse(manifest).success) throw new AdapterError(complaint);
  };
  if (runtimeId === 'browser') assertManifest(browserManifest, '浏览器扩展身份、版本或权限边界不匹配');
  if (runtimeId === 'obsidian') assertManifest(obsidianManifest, 'Obsidian 插件身份或桌面权限边界不匹配');
  if (['vscode', 'jetbrains', 'blender'].includes(runtimeId)) {
    const archive = [...files].find(([name]) => /\.(vsix|jar|zip)$/.test(name))?.[1];
    // VSIX and JAR files are ZIP files too, and those begin with `PK`. A missing archive or one
    // under four bytes fails the same check.
    const isArchive = archive && archive.length >= 4 && archive.toString('latin1', 0, 2) === 'PK';
    if (!isArchive) throw new AdapterError(`${pluginId} 扩展包不是有效 ZIP 格式`);
  }
  if (runtimeId === 'blender') {
    // A missing file becomes the text `undefined`, which contains none of the expected texts and
    // so is refused below.
    const manifest = String(files.get('source/blender_manifest.toml'));
    // These are searched as plain text, not parsed as TOML, so the spacing counts: `version="1.0"`
    // would not match.
    const told = [`id = "${blenderExtensionId}"`, `version = "${expectedExtensionVersion}"`, 'SPDX:GPL-3.0-or-later'];
    if (!told.every((text) => manifest.includes(text)))
      throw new AdapterError('Blender 扩展身份、版本或 GPL 许可不匹配');
  }
}

function parseRecord(complaint: string, bytes: Buffer | undefined): object {
  try {
    // A missing manifest takes the same way as broken JSON: `undefined` is no JSON text, so
    // parsing throws.
    const record: unknown = JSON.parse(String(bytes));
    if (typeof record === 'object' && record !== null && !Array.isArray(record)) return record;
    // The catch below wraps this error too, so callers see `complaint` and find this one as its
    // cause.
    throw new AdapterError('清单必须是 JSON 对象');
  } catch (cause) {
    throw new AdapterError(complaint, { cause });
  }
}
