/*
 * Reads the folder of each pet from the outside in and returns the bytes of its files. The listing
 * of a folder is checked before anything in it is read, and the manifest before the subfolders,
 * because it names the picture. Lengths and digests come last. The first deviation throws a coded
 * error, so there is no partial result. The returned buffers are the ones that were hashed, so a
 * later change on disk does not affect them.
 */
import { readdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { z } from 'zod';
import { type NativePetId, nativePetIds } from '../../shared/nativePets.ts';
import { sha256Digest } from '../../shared/schemas.ts';
import { CodedError } from '../base/codedError.ts';
import { readRealFile, statusOf } from '../base/realFile.ts';
import { localFileNames, sha256 } from './petPackage.ts';

/** Checks the pets that a plugin delivers: exactly these files, exactly as their manifests say. */

export const nativePetPayloadDirectory = 'payload/native-pets';
/**
 * Used both for reading and for `sizeBytes` in the manifest, so the two limits move together.
 */
const maxFileBytes = 8 * 1024 * 1024;

type ResourceErrorCode =
  | 'INVALID_RESOURCE_ROOT'
  | 'INVALID_RESOURCE_MANIFEST'
  | 'INVALID_RESOURCE_LAYOUT'
  | 'INVALID_RESOURCE_HASH'
  | 'INVALID_PLUGIN_IDENTITY';

class NativePetResourceDistributionErrorV1 extends CodedError<ResourceErrorCode> {
  override readonly name = 'NativePetResourceDistributionErrorV1';
}

/**
 * Returns the error and leaves `throw` to the caller, so that TypeScript sees where the control
 * flow ends.
 */
export const nativePetResourceError = (code: ResourceErrorCode, message: string, cause?: unknown): Error =>
  new NativePetResourceDistributionErrorV1(code, message, cause);

export interface PluginPackageFile {
  path: string;
  bytes: Uint8Array;
}

/**
 * Stricter than the schema in `petPackage.ts`: an unknown key is an error, and the version needs
 * three numbers, so `1.2.0` passes and `1.2` does not. The pattern for the picture allows no
 * separator, which keeps the joined path inside `web`. A file listed twice still passes here and
 * is caught in `readManifest`.
 */
const strictManifest = z.strictObject({
  schemaVersion: z.literal(1),
  id: z.enum(nativePetIds),
  displayName: z.string().min(1).max(120),
  description: z.string().max(1000).optional(),
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  local: z.strictObject({
    files: z.array(z.strictObject({ name: z.enum(localFileNames), sha256: sha256Digest })).length(2),
  }),
  web: z.strictObject({
    fileName: z.string().regex(/^[a-z0-9-]+\.png$/),
    sha256: sha256Digest,
    sizeBytes: z.int().min(1).max(maxFileBytes),
  }),
});

/** All files below the root. Throws unless they are exactly those that the manifests list. */
export function verifyNativePetFiles(root: string): PluginPackageFile[] {
  if (!isAbsolute(root)) throw nativePetResourceError('INVALID_RESOURCE_ROOT', '原生宠物资源根目录必须是绝对路径');
  // A pet that is missing from the folder is refused just like an additional one.
  assertExactDirectoryEntries(root, nativePetIds);
  return nativePetIds.flatMap((petId) => verifyPet(petId, join(root, petId)));
}

function verifyPet(petId: NativePetId, folder: string): PluginPackageFile[] {
  assertExactDirectoryEntries(folder, ['local', 'manifest.json', 'web']);
  const manifestBytes = readResourceFile(join(folder, 'manifest.json'));
  const { local, web } = readManifest(petId, manifestBytes);
  assertExactDirectoryEntries(join(folder, 'local'), localFileNames);
  assertExactDirectoryEntries(join(folder, 'web'), [web.fileName]);

  // Paths are relative to the pet's folder until the last step adds the prefix.
  const files = [{ path: 'manifest.json', bytes: manifestBytes }];
  for (const { name, sha256: digest } of local.files) {
    const bytes = readResourceFile(join(folder, 'local', name));
    assertResourceSha256(bytes, digest, `${petId}/local/${name}`);
    // Parsed only after the digest has matched.
    if (name === 'pet.json') assertPet(petId, bytes);
    files.push({ path: `local/${name}`, bytes });
  }
  const picture = readResourceFile(join(folder, 'web', web.fileName));
  // Compared before the digest, so a picture of another size gets the more precise message.
  if (picture.length !== web.sizeBytes) {
    throw nativePetResourceError('INVALID_RESOURCE_HASH', `${petId}的Web资源长度与清单不一致`);
  }
  assertResourceSha256(picture, web.sha256, `${petId}/web/${web.fileName}`);
  files.push({ path: `web/${web.fileName}`, bytes: picture });
  // Built with `/` on each platform, unlike `join`. `resourceRoot.ts` selects the files of the
  // pets by this prefix.
  return files.map(({ path, bytes }) => ({ path: `${nativePetPayloadDirectory}/${petId}/${path}`, bytes }));
}

function readManifest(petId: NativePetId, bytes: Buffer): z.infer<typeof strictManifest> {
  let manifest: z.infer<typeof strictManifest>;
  try {
    manifest = strictManifest.parse(JSON.parse(bytes.toString('utf8')));
  } catch (error) {
    // Broken JSON and a wrong structure get the same code. The cause keeps the difference.
    throw nativePetResourceError('INVALID_RESOURCE_MANIFEST', `${petId}的原生宠物资源清单无效`, error);
  }
  const { id, local, web } = manifest;
  const hasBoth = new Set(local.files.map(({ name }) => name)).size === localFileNames.length;
  // For `brindelkit` the name `brindelkit-web.png` fits, while a picture named after another pet
  // does not, even if the rest of the manifest is valid.
  if (id !== petId || !web.fileName.startsWith(`${petId}-`) || !hasBoth) {
    throw nativePetResourceError('INVALID_RESOURCE_MANIFEST', `${petId}的原生宠物身份或文件声明无效`);
  }
  return manifest;
}

function assertPet(petId: NativePetId, bytes: Buffer): void {
  try {
    const pet = JSON.parse(bytes.toString('utf8'));
    // JSON can also be `null`. Then `pet?.id` is undefined and differs from the id, so the second
    // half, which would fail on null, is not evaluated.
    if (pet?.id !== petId || pet.spritesheetPath !== 'spritesheet.webp') {
      // Caught just below, where it becomes the cause of the coded error.
      throw new Error('pet.json身份或sprite路径不匹配');
    }
  } catch (error) {
    throw nativePetResourceError('INVALID_RESOURCE_MANIFEST', `${petId}/local/pet.json无效`, error);
  }
}

function assertExactDirectoryEntries(folder: string, names: readonly string[]): void {
  let found: string[];
  try {
    // A missing folder has no status and is refused here too, as is a link to a folder.
    if (!statusOf(folder)?.isDirectory()) throw new Error('不是安全目录');
    found = readdirSync(folder);
  } catch (error) {
    throw nativePetResourceError('INVALID_RESOURCE_LAYOUT', `原生宠物资源目录无效：${folder}`, error);
  }
  // A file name cannot contain `/`, so the joined texts are equal only if the lists are. Hidden
  // files count as well. `names` is copied because `sort` works in place and the caller's list is
  // shared.
  if (found.sort().join('/') !== [...names].sort().join('/')) {
    throw nativePetResourceError('INVALID_RESOURCE_LAYOUT', `原生宠物资源目录包含遗漏或额外内容：${folder}`);
  }
}

function readResourceFile(path: string): Buffer {
  try {
    if (!statusOf(path)?.isFile()) throw new Error('不是普通文件');
    const bytes = readRealFile(path, maxFileBytes);
    // An empty buffer is truthy, so this does not refuse a file for being empty.
    if (!bytes) throw new Error('超过单文件限制');
    return bytes;
  } catch (error) {
    throw nativePetResourceError('INVALID_RESOURCE_LAYOUT', `原生宠物资源文件无效：${path}`, error);
  }
}

function assertResourceSha256(bytes: Uint8Array, digest: string, label: string): void {
  if (sha256(bytes) !== digest) {
    throw nativePetResourceError('INVALID_RESOURCE_HASH', `原生宠物资源哈希不匹配：${label}`);
  }
}
