/*
 * Reads a plugin archive in stages, from cheap checks to costly ones: the name, the file's status,
 * the ZIP directory, then each entry's record before its data. Each refusal is a
 * `PluginArchiveV1Error` whose code tells the reason, and errors from the file system or yauzl are
 * wrapped with their cause. The result is the list of files in the archive's order; nothing is
 * written to disk.
 */
import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { type Entry, openPromise, type ZipFile } from 'yauzl';
import { CodedError } from '../../base/codedError.ts';
import { type PluginPackageFile, packageExtension, pluginPackageLimits } from './packageFormat.ts';

/** Unpacks a package into memory. The file may come from anywhere, so all sizes are limited to those of a package. */

export const pluginArchiveLimits = {
  maxArchiveBytes: 72 * 1024 * 1024,
  maxEntries: pluginPackageLimits.maxFiles,
} as const;

type PluginArchiveCode =
  | 'INVALID_ARCHIVE_NAME'
  | 'ARCHIVE_NOT_FILE'
  | 'ARCHIVE_TOO_LARGE'
  | 'INVALID_ARCHIVE'
  | 'ARCHIVE_ENTRY_LIMIT'
  | 'DUPLICATE_ARCHIVE_ENTRY'
  | 'ENCRYPTED_ARCHIVE_ENTRY'
  | 'UNSUPPORTED_ARCHIVE_ENTRY'
  | 'UNSAFE_ARCHIVE_ENTRY';

export class PluginArchiveV1Error extends CodedError<PluginArchiveCode> {
  override readonly name = 'PluginArchiveV1Error';
}

const refusal = (...said: ConstructorParameters<typeof PluginArchiveV1Error>) => new PluginArchiveV1Error(...said);

export async function readPluginArchive(path: string): Promise<PluginPackageFile[]> {
  if (!path.endsWith(packageExtension)) {
    throw refusal('INVALID_ARCHIVE_NAME', '插件包文件名必须以.vantrel-plugin结尾');
  }
  await assertPluginArchiveFile(path);
  const zip = await openArchive(path);
  try {
    return await readEntries(zip);
  } catch (error) {
    // Refusals from the checks keep their own code; without this line they would all turn into
    // INVALID_ARCHIVE.
    if (error instanceof PluginArchiveV1Error) throw error;
    // Recognized by the wording of yauzl's error, so a change of that wording would turn this case
    // into INVALID_ARCHIVE.
    if (String(error).includes('strong encryption')) {
      throw refusal('ENCRYPTED_ARCHIVE_ENTRY', '插件包ZIP不允许加密条目：', error);
    }
    throw refusal('INVALID_ARCHIVE', '插件包ZIP读取失败', error);
  } finally {
    // Needed because the archive is opened with `autoClose: false`. It runs after refusals too.
    zip.close();
  }
}

export async function assertPluginArchiveFile(path: string): Promise<void> {
  let status: Stats;
  try {
    // `lstat` does not follow a symbolic link, so a link to a good archive is no ordinary file
    // here.
    status = await lstat(path);
  } catch (error) {
    throw refusal('ARCHIVE_NOT_FILE', '插件包文件不存在或不可读', error);
  }
  if (!status.isFile()) throw refusal('ARCHIVE_NOT_FILE', '插件包路径必须是普通文件');
  // An empty file gets the same code as one that is too large. Exactly 75,497,472 bytes are still
  // allowed.
  if (status.size === 0 || status.size > pluginArchiveLimits.maxArchiveBytes) {
    throw refusal('ARCHIVE_TOO_LARGE', '插件包ZIP大小无效或超过上限');
  }
}

async function openArchive(path: string): Promise<ZipFile> {
  try {
    // Sizes are checked below, with errors that say what is wrong.
    return await openPromise(path, { strictFileNames: true, validateEntrySizes: false, autoClose: false });
  } catch (error) {
    throw refusal('INVALID_ARCHIVE', '插件包不是有效ZIP文件', error);
  }
}

async function readEntries(zip: ZipFile): Promise<PluginPackageFile[]> {
  const tooMany = () => refusal('ARCHIVE_ENTRY_LIMIT', '插件包ZIP条目数量超过上限');
  // Judges by the number the archive states, before any entry is read. The check in the loop
  // counts the files really collected.
  if (zip.entryCount > pluginArchiveLimits.maxEntries) throw tooMany();
  const files = new Map<string, PluginPackageFile>();
  let total = 0;
  for await (const entry of zip.eachEntry()) {
    const path = entry.fileName;
    assertPluginArchiveEntry(entry);
    if (files.has(path)) throw refusal('DUPLICATE_ARCHIVE_ENTRY', `插件包ZIP包含重复条目：${path}`);
    if (files.size === pluginArchiveLimits.maxEntries) throw tooMany();
    // Adds up the declared sizes before the entry's memory is reserved. That is enough, because
    // `readEntry` accepts no entry whose data differs from its declared size.
    total += entry.uncompressedSize;
    if (total > pluginPackageLimits.maxTotalBytes) throw refusal('ARCHIVE_ENTRY_LIMIT', '插件包ZIP展开总大小超过上限');
    files.set(path, { path, bytes: await readEntry(zip, entry) });
  }
  return [...files.values()];
}

const strongEncryption = 0x40;
const folderOfDos = 0x10;

export function assertPluginArchiveEntry(entry: Entry): void {
  const { fileName, compressedSize, uncompressedSize, externalFileAttributes } = entry;
  // The size is settled first because `readEntry` reserves that many bytes unseen.
  const areSizes = [compressedSize, uncompressedSize].every((size) => Number.isSafeInteger(size) && size >= 0);
  if (!areSizes || uncompressedSize > pluginPackageLimits.maxFileBytes) {
    throw refusal('ARCHIVE_ENTRY_LIMIT', '插件包ZIP条目大小无效或超过上限');
  }
  if (entry.isEncrypted() || entry.generalPurposeBitFlag & strongEncryption) {
    throw refusal('ENCRYPTED_ARCHIVE_ENTRY', `插件包ZIP不允许加密条目：${fileName}`);
  }
  // Method 0 is stored and 8 is deflate; others are refused.
  if (!entry.canDecodeFileData() || ![0, 8].includes(entry.compressionMethod)) {
    throw refusal('UNSUPPORTED_ARCHIVE_ENTRY', `插件包ZIP压缩方式不受支持：${fileName}`);
  }
  // The upper 16 bits hold the Unix mode if the archive has one. A link with mode 0o120777 gives
  // 0xa000 and is refused, an ordinary file gives 0x8000, and 0 means that no type was recorded.
  const unixType = (externalFileAttributes >>> 16) & 0xf000;
  const isFile = !fileName.endsWith('/') && !(externalFileAttributes & folderOfDos) && [0, 0x8000].includes(unixType);
  if (!isFile) throw refusal('UNSAFE_ARCHIVE_ENTRY', `插件包ZIP只允许普通文件：${fileName}`);
}

async function readEntry(zip: ZipFile, entry: Entry): Promise<Buffer> {
  // Filled chunk by chunk: joining all chunks at the end would block the pet for a moment.
  const bytes = Buffer.allocUnsafeSlow(entry.uncompressedSize);
  let length = 0;
  // Leaving the loop closes the stream.
  for await (const chunk of await zip.openReadStreamPromise(entry)) {
    // Checked before copying, since `copy` would silently cut off what does not fit. With 99 bytes
    // declared and a chunk of 100, the entry is refused here.
    if (length + chunk.length > bytes.length) throw refusal('ARCHIVE_ENTRY_LIMIT', '插件包ZIP条目实际大小超过上限');
    chunk.copy(bytes, length);
    length += chunk.length;
  }
  // The buffer was not zeroed when it was allocated, so an entry that ends early must not be
  // returned: its tail would be leftover memory.
  if (length !== bytes.length) throw refusal('INVALID_ARCHIVE', '插件包ZIP条目实际大小不匹配');
  return bytes;
}
