import { lstatSync, readdirSync, readFileSync, type Stats } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import type { z } from 'zod';
import { canonicalizeJcs, parseCanonicalJson } from '../../../base/canonicalJson.ts';
import type { PatientDisk } from '../../../base/disk.ts';
import { isMissing, readRealFile, statusOf } from '../../../base/realFile.ts';
import { type PluginPackageFile, pluginPackageLimits } from '../packageFormat.ts';
import { type PluginInstallCode, PluginInstallV1Error } from './installFormat.ts';

const maxStateBytes = 128 * 1024;
/** Smaller files are read synchronously, which takes less time than waiting for them. */
const maxSyncBytes = 64 * 1024;

export const isSameJson = (a: unknown, b: unknown) => canonicalizeJcs(a) === canonicalizeJcs(b);

/** Null for a missing file. */
export function readCanonicalStateFile<Content>(
  path: string,
  schema: z.ZodType<Content>,
  code: PluginInstallCode,
): Content | null {
  let bytes: Buffer | undefined;
  try {
    bytes = readRealFile(path, maxStateBytes);
  } catch (cause) {
    if (isMissing(cause)) return null;
    throw new PluginInstallV1Error(code, '插件安装状态文件不可读', { cause, path });
  }
  try {
    return schema.parse(parseCanonicalJson(String(bytes), 'not canonical'));
  } catch (cause) {
    throw new PluginInstallV1Error(code, '插件安装状态文件无效', { cause, path });
  }
}

/** Replaces the file as a whole: also after a crash it has the old content or the new. */
export async function writeInstallStateFile(
  folder: string,
  name: 'state' | 'transaction',
  content: object,
  { id, disk }: { id: string; disk: PatientDisk },
): Promise<void> {
  const next = join(folder, `.${name}-${id}.tmp`);
  await writeNewFile(next, canonicalizeJcs(content), disk);
  await disk.rename(next, join(folder, `${name}.json`));
  await disk.flushFolder(folder);
}

export async function writeNewFile(path: string, content: string | Uint8Array, disk: PatientDisk): Promise<void> {
  await disk.write(path, content, 0o600);
  await disk.flush(path);
}

export async function ensurePrivateInstallDirectory(path: string, disk: PatientDisk): Promise<void> {
  let status: Stats | undefined;
  try {
    status = statusOf(path);
    if (!status) {
      await disk.createFolder(path);
      await disk.flushFolder(dirname(path));
      return;
    }
  } catch (cause) {
    throw new PluginInstallV1Error('INVALID_INSTALL_ROOT', '无法创建插件安装目录', { cause, path });
  }
  assertRealFolder(path);
  try {
    if (status.mode & 0o077) await disk.setMode(path, 0o700);
  } catch (cause) {
    throw new PluginInstallV1Error('INVALID_INSTALL_ROOT', '无法收紧插件安装目录权限', { cause, path });
  }
}

export function assertRealFolder(path: string): void {
  if (statusOf(path)?.isDirectory()) return;
  throw new PluginInstallV1Error('INSTALLED_STATE_INVALID', '插件安装路径必须是普通目录', { path });
}

/** Returns the files with their paths in the package. */
export async function readInstalledPackageFiles(folder: string): Promise<PluginPackageFile[]> {
  assertRealFolder(folder);
  const { maxFiles, maxFileBytes, maxTotalBytes } = pluginPackageLimits;
  const files: PluginPackageFile[] = [];
  let total = 0;
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isDirectory()) continue;
    const file = join(entry.parentPath, entry.name);
    const path = relative(folder, file).replaceAll(sep, '/');
    const invalid = (message: string) => new PluginInstallV1Error('INSTALLED_STATE_INVALID', message, { path: file });
    if (!entry.isFile()) throw invalid(`已安装插件包含非普通文件：${path}`);
    if (files.length === maxFiles) throw invalid('已安装插件文件数量超过上限');
    const { size } = lstatSync(file);
    total += size;
    if (size > maxFileBytes || total > maxTotalBytes) throw invalid('已安装插件文件大小超过上限');
    files.push({ path, bytes: size > maxSyncBytes ? await readFile(file) : readFileSync(file) });
  }
  return files;
}
