/*
 * Verifies a plugin package that is already in memory, as a chain: the signature covers the bytes
 * of the list of digests, and the list covers the other files by size and hash.
 * `verifyPluginPackage` first bounds and collects the files, then compares them with the list,
 * then checks who signed it, and only after that judges versions and manifest. Later steps lean on
 * earlier ones, as the non-null assertions on map lookups show, so the order matters. Each refusal
 * carries a code that names the broken rule.
 */
import { deepFreeze } from '../../../shared/json.ts';
import { decodeUtf8, parseCanonicalJson } from '../../base/canonicalJson.ts';
import { mainEntry, uiEntry } from '../base/installedPlugin.ts';
import { type PluginManifest, parsePluginManifest, pluginApiVersion, pluginPlatforms } from '../base/manifest.ts';
import { isSemver, isVersionInRange } from '../base/semver.ts';
import { digestOf } from './digests.ts';
import {
  integrityFile,
  integritySchema,
  manifestFile,
  type PluginIntegrityManifest,
  type PluginPackageFile,
  PluginPackageV1Error,
  pluginPackageLimits,
  signatureFile,
  signatureSchema,
  type TrustedSigningKeys,
  type VerifiedPluginPackage,
} from './packageFormat.ts';
import {
  decodeSignature,
  fingerprintOf,
  importEd25519PublicKey,
  isSignedBy,
  packageSignedMessage,
} from './signatures.ts';

export interface PackageHost {
  readonly appVersion: string;
  readonly platform: string;
  readonly trustedKeys: TrustedSigningKeys;
}

type Contents = ReadonlyMap<string, Uint8Array>;

const refusal = (...said: ConstructorParameters<typeof PluginPackageV1Error>) => new PluginPackageV1Error(...said);

/** Checks that a package is genuine, complete and made for this application. Throws at the first fault. */
export async function verifyPluginPackage(
  files: readonly PluginPackageFile[],
  host: PackageHost,
): Promise<VerifiedPluginPackage> {
  if (!isSemver(host.appVersion) || !pluginPlatforms.some((platform) => platform === host.platform)) {
    throw refusal('INVALID_HOST_CONTEXT', '插件包校验的宿主版本或平台无效');
  }
  const contents = collectContents(files);
  assertControlFiles(contents);
  // The raw bytes are kept beside the parsed list because the signature covers exactly these
  // bytes, not an object serialised again.
  const integrityBytes = contents.get(integrityFile)!;
  const integrity = parseIntegrity(integrityBytes);
  assertFileList(integrity);
  assertSameFiles(contents, integrity);
  await assertContents(contents, integrity);
  // Up to here the files are only known to agree with the list. This step shows that a key allowed
  // for this plugin id has signed that list.
  const signer = assertSigner(contents.get(signatureFile)!, integrityBytes, integrity.plugin.id, host.trustedKeys);
  // Judged after the signature, so an altered list is reported as `SIGNATURE_INVALID` and not as a
  // version problem.
  if (integrity.plugin.apiVersion !== pluginApiVersion) {
    throw refusal('API_INCOMPATIBLE', `插件API版本不兼容：${integrity.plugin.apiVersion}`);
  }
  const manifest = parseManifest(contents.get(manifestFile)!);
  assertManifest(manifest, integrity, host);
  return deepFreeze({ schemaVersion: 1, manifest, integrity, signer });
}

export function assertPackagePath(path: string): void {
  // Every segment must start with a lower-case letter or a digit. `payload/../../x` therefore
  // fails at `..`, and a leading or doubled slash fails because it yields an empty segment. The
  // length is counted in bytes.
  const isSound =
    Buffer.byteLength(path) <= pluginPackageLimits.maxPathBytes &&
    path.split('/').every((segment) => /^[a-z0-9][a-z0-9._-]*$/.test(segment));
  if (!isSound) throw refusal('INVALID_PATH', `插件包路径无效：${path}`);
  if (![integrityFile, manifestFile, signatureFile].includes(path) && !path.startsWith('payload/')) {
    throw refusal('INVALID_PATH', `插件包根路径不受支持：${path}`);
  }
}

function collectContents(files: readonly PluginPackageFile[]): Contents {
  const { maxFiles, maxFileBytes, maxTotalBytes } = pluginPackageLimits;
  // Refused before the loop, so an excessive number of files costs no work per file.
  if (files.length > maxFiles) throw refusal('PACKAGE_TOO_LARGE', '插件包文件数量超过上限');
  const contents = new Map<string, Uint8Array>();
  let total = 0;
  for (const { path, bytes } of files) {
    assertPackagePath(path);
    if (contents.has(path)) throw refusal('DUPLICATE_PATH', `插件包包含重复路径：${path}`);
    if (!(bytes instanceof Uint8Array)) throw refusal('INVALID_PACKAGE', `插件包文件内容无效：${path}`);
    if (bytes.length > maxFileBytes) throw refusal('PACKAGE_TOO_LARGE', `插件包单文件超过上限：${path}`);
    total += bytes.length;
    // The sum is compared after each file, so the loop stops at the one that exceeds the limit.
    if (total > maxTotalBytes) throw refusal('PACKAGE_TOO_LARGE', '插件包总大小超过上限');
    contents.set(path, bytes);
  }
  return contents;
}

function assertControlFiles(contents: Contents): void {
  const limits = {
    [integrityFile]: pluginPackageLimits.maxIntegrityBytes,
    [signatureFile]: pluginPackageLimits.maxSignatureBytes,
    [manifestFile]: pluginPackageLimits.maxManifestBytes,
  };
  // Presence is settled for all three files first, which makes the lookup in the second loop
  // certain to succeed and reports an absent file before a wrong size.
  for (const path of Object.keys(limits)) {
    if (!contents.has(path)) throw refusal('MISSING_CONTROL_FILE', `插件包缺少控制文件：${path}`);
  }
  for (const [path, limit] of Object.entries(limits)) {
    const { length } = contents.get(path)!;
    if (length === 0 || length > limit) throw refusal('INVALID_PACKAGE', `插件包控制文件大小无效：${path}`);
  }
}

/**
 * Canonical form allows one spelling for each value, so even an added newline at the end is
 * refused.
 */
const readControlFile = (bytes: Uint8Array) => parseCanonicalJson(decodeUtf8(bytes), '控制JSON不是RFC 8785规范形式');

function parseIntegrity(bytes: Uint8Array): PluginIntegrityManifest {
  try {
    return integritySchema.parse(readControlFile(bytes));
  } catch (error) {
    throw refusal('INVALID_INTEGRITY', `插件包控制文件无效：${integrityFile}`, error);
  }
}

function assertFileList({ files, entrypoints }: PluginIntegrityManifest): void {
  const paths = files.map(({ path }) => path);
  // These paths come from the list, not from the package, so they have to pass the same rules
  // separately.
  for (const path of paths) assertPackagePath(path);
  // The list cannot contain its own hash, and the signature is made over the finished list, so
  // neither file can be an entry.
  const unlisted = paths.find((path) => path === integrityFile || path === signatureFile);
  if (unlisted) throw refusal('INVALID_INTEGRITY', `控制文件不能自我列入哈希清单：${unlisted}`);
  if (paths.filter((path) => path === manifestFile).length !== 1) {
    throw refusal('INVALID_INTEGRITY', '哈希清单必须且只能列出一次plugin.json');
  }
  // Comparing with `<=` refuses repetition as well as wrong order: after `payload/b`, both
  // `payload/a` and a second `payload/b` fail.
  if (paths.some((path, index) => index > 0 && path <= paths[index - 1]!)) {
    throw refusal('INVALID_INTEGRITY', '哈希清单路径必须唯一并按字典序排列');
  }
  const missing = Object.values(entrypoints).find((path) => !paths.includes(path));
  if (missing) throw refusal('INVALID_INTEGRITY', `入口文件未列入哈希清单：${missing}`);
  // This works in both directions: a main file without a declaration is refused, and so is a
  // declaration without the file.
  if (paths.includes(mainEntry) !== Boolean(entrypoints.main)) {
    throw refusal('INVALID_INTEGRITY', 'main入口声明与payload/main.mjs不一致');
  }
  if (paths.includes(uiEntry) !== Boolean(entrypoints.ui)) {
    throw refusal('INVALID_INTEGRITY', 'UI入口声明与payload/ui.json不一致');
  }
}

function assertSameFiles(contents: Contents, { files }: PluginIntegrityManifest): void {
  // The two control files that the list may not name are added here; otherwise every package would
  // seem to hold unsigned files.
  const signed = new Set([integrityFile, signatureFile, ...files.map(({ path }) => path)]);
  const unsigned = [...contents.keys()].find((path) => !signed.has(path));
  if (unsigned) throw refusal('UNSIGNED_FILE', `插件包包含未签名文件：${unsigned}`);
  // With the opposite direction checked too, `assertContents` can look up every listed path
  // without meeting `undefined`.
  const missing = files.find(({ path }) => !contents.has(path));
  if (missing) throw refusal('MISSING_SIGNED_FILE', `插件包缺少已签名文件：${missing.path}`);
}

async function assertContents(contents: Contents, { files }: PluginIntegrityManifest): Promise<void> {
  for (const { path, bytes, sha256 } of files) {
    const content = contents.get(path)!;
    // The size is compared first, so content of the wrong length is refused without being hashed.
    if (content.length !== bytes) throw refusal('SIZE_MISMATCH', `插件包文件大小不匹配：${path}`);
    if ((await digestOf(content)) !== sha256) throw refusal('HASH_MISMATCH', `插件包文件哈希不匹配：${path}`);
  }
}

function assertSigner(
  signatureBytes: Uint8Array,
  integrityBytes: Uint8Array,
  pluginId: string,
  trustedKeys: TrustedSigningKeys,
): VerifiedPluginPackage['signer'] {
  const { keyId, signature } = parseSignature(signatureBytes);
  // The package only names a key id; the key itself comes from the host. The id is also part of
  // the signed message, so replacing it breaks the signature.
  const trusted = trustedKeys.get(keyId);
  if (!trusted) throw refusal('UNTRUSTED_SIGNER', `插件包签名密钥不在宿主信任根中：${keyId}`);
  // The permission is looked up with the id from the list, and the signature below covers that id.
  // An empty list permits no plugin.
  if (!trusted.allowedPluginIds.includes(pluginId)) {
    throw refusal('SIGNER_NOT_AUTHORIZED', `签名密钥无权签署插件：${pluginId}`);
  }
  const key = importEd25519PublicKey(trusted.publicKey);
  if (!isSignedBy(key, packageSignedMessage(keyId, integrityBytes), signature)) {
    throw refusal('SIGNATURE_INVALID', '插件包Ed25519签名无效');
  }
  return { keyId, publicKeySha256: fingerprintOf(key) };
}

function parseSignature(bytes: Uint8Array): { keyId: string; signature: Buffer } {
  try {
    const { keyId, signature } = signatureSchema.parse(readControlFile(bytes));
    return { keyId, signature: decodeSignature(signature) };
  } catch (error) {
    // An error from `decodeSignature` already has its code and message, so it passes unchanged;
    // failures of decoding, parsing or the schema are wrapped.
    if (error instanceof PluginPackageV1Error) throw error;
    throw refusal('INVALID_SIGNATURE', `插件包控制文件无效：${signatureFile}`, error);
  }
}

function parseManifest(bytes: Uint8Array): PluginManifest {
  try {
    return parsePluginManifest(parseCanonicalJson(decodeUtf8(bytes), 'plugin.json不是RFC 8785规范形式'));
  } catch (error) {
    throw refusal('INVALID_MANIFEST', '插件包plugin.json无效', error);
  }
}

function assertManifest(
  manifest: PluginManifest,
  { plugin }: PluginIntegrityManifest,
  { appVersion, platform }: PackageHost,
): void {
  const { bundled, required, disableable, updatePolicy, kind } = manifest;
  // The manifest must agree with all of these at once; for example, `required: true` alone is
  // enough for a refusal.
  if (bundled || required || !disableable || updatePolicy !== 'independent' || kind === 'system-required') {
    throw refusal('INVALID_MANIFEST', '可分发插件必须是非内置、非必装、可禁用且独立更新');
  }
  const { id, version, apiVersion } = manifest;
  // The signer was authorised for the id in the list. Without this comparison, a key allowed for
  // one plugin could deliver the manifest of another.
  if (id !== plugin.id || version !== plugin.version || apiVersion !== plugin.apiVersion) {
    throw refusal('IDENTITY_MISMATCH', '插件清单身份与完整性清单不一致');
  }
  if (!isVersionInRange(appVersion, manifest.appVersion)) {
    throw refusal('APP_INCOMPATIBLE', `插件不兼容当前应用版本：${appVersion}`);
  }
  if (!manifest.platforms.some((one) => one === platform)) {
    throw refusal('PLATFORM_INCOMPATIBLE', `插件不兼容当前平台：${platform}`);
  }
}
