/*
 * Reads the Blender extension from an archive or from the folder where Blender has unpacked it,
 * and can pack it again. Both readers demand the same three files, limit their sizes and end in
 * the same check of manifest and script, so their results can be compared byte for byte. Only the
 * installed folder may also hold Python's cache, which is checked but not returned.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { fromBufferPromise } from 'yauzl';
import { ZipFile } from 'yazl';
import { readRealFile, statusOf } from '../../base/realFile.ts';
import { AdapterError } from '../adapterError.ts';
import type { IntegrationFiles } from '../integrationFiles.ts';

export const blenderExtensionId = 'vantrel_pal_linking';
/**
 * Keep these in the order of `sort`, capitals before "_" before small letters: `areAll` compares
 * the sorted names with this list as it stands.
 */
const blenderExtensionFiles = ['LICENSE.txt', '__init__.py', 'blender_manifest.toml'] as const;

const archiveLimit = 524_288;
const fileLimit = 262_144;
/** Folder that Python creates beside an extension that has run. */
const cacheName = '__pycache__';
/**
 * Fits `__init__.cpython-311.pyc` and `__init__.cpython-311.opt-1.pyc`, the names under which
 * Python caches a compiled `__init__.py`.
 */
const cacheFile = /^__init__\.[\w-]{1,40}(\.opt-[12])?\.pyc$/;
/**
 * Leaves room for several versions of Python and levels of optimisation.
 */
const cacheLimit = 8;

type Files = Record<(typeof blenderExtensionFiles)[number], Buffer>;

export interface BlenderExtension {
  version: string;
  files: Files;
}

const isOneOfThem = (name: string) => (blenderExtensionFiles as readonly string[]).includes(name);
/**
 * No file name contains "/", so the joined texts are equal only if no name is missing or added.
 */
const areAll = (names: readonly string[]) => [...names].sort().join('/') === blenderExtensionFiles.join('/');

export async function readBlenderExtensionArchive(path: string): Promise<BlenderExtension> {
  const bytes = readRealFile(path, archiveLimit);
  if (!bytes) throw new AdapterError('Blender extension archive is invalid');
  const zip = await fromBufferPromise(bytes).catch((cause) => {
    throw new AdapterError('Blender extension archive could not be opened', { cause });
  });
  const files: Record<string, Buffer> = {};
  for await (const entry of zip.eachEntry()) {
    // The name must match as a whole, so `folder/__init__.py` is refused. The declared size is
    // checked before anything is unpacked into memory.
    if (!isOneOfThem(entry.fileName) || entry.uncompressedSize > fileLimit) {
      throw new AdapterError('Blender extension archive entry is invalid');
    }
    try {
      // Rejects if the entry is larger than it declares.
      files[entry.fileName] = await buffer(await zip.openReadStreamPromise(entry));
    } catch (cause) {
      throw new AdapterError('Blender extension archive entry could not be read', { cause });
    }
  }
  // Other names were refused in the loop, so what fails here is an archive that lacks a file.
  if (!areAll(Object.keys(files))) throw new AdapterError('Blender extension archive inventory differs');
  return assertBlenderExtensionContract(files as Files);
}

/** The extension as Blender has unpacked it. */
export function readInstalledBlenderExtension(folder: string, files: IntegrationFiles): BlenderExtension {
  // `statusOf` looks at a symbolic link itself, so a link to a folder is refused too.
  if (!statusOf(folder)?.isDirectory()) throw new AdapterError('Blender extension must be a real directory');
  const names = readdirSync(folder);
  if (!areAll(names.filter((name) => name !== cacheName)))
    throw new AdapterError('Blender extension inventory differs');
  if (names.includes(cacheName)) assertPythonCache(join(folder, cacheName));
  // The cache stays out of the contents. Otherwise an extension that has run would differ from its
  // archive.
  const contents = blenderExtensionFiles.map((name) => [name, files.readBoundedFile(join(folder, name), fileLimit)]);
  return assertBlenderExtensionContract(Object.fromEntries(contents));
}

function assertPythonCache(folder: string): void {
  if (!statusOf(folder)?.isDirectory())
    throw new AdapterError('Blender extension Python cache must be a real directory');
  const names = readdirSync(folder);
  if (names.length > cacheLimit) throw new AdapterError('Blender extension Python cache exceeds inventory limit');
  for (const name of names) {
    if (!cacheFile.test(name)) throw new AdapterError('Blender extension Python cache inventory differs');
    const state = statusOf(join(folder, name));
    if (!state?.isFile() || state.size > fileLimit)
      throw new AdapterError('Blender extension Python cache entry is invalid');
  }
}

function assertBlenderExtensionContract(files: Files): BlenderExtension {
  const manifest = files['blender_manifest.toml'].toString('utf8');
  // The key must begin its line, so `version` does not find `schema_version`. The first fitting
  // line counts, and `value` is itself a pattern, hence the escaped dots in the calls.
  const settingOf = (key: string, value: string) =>
    new RegExp(`^${key}[ \\t]*=[ \\t]*"(${value})"[ \\t]*$`, 'm').exec(manifest)?.[1];
  const version = settingOf('version', '\\d+\\.\\d+\\.\\d+');
  const isKept =
    settingOf('id', '[a-z0-9_]+') === blenderExtensionId &&
    settingOf('blender_version_min', '4\\.5\\.0') &&
    manifest.includes('[permissions]') &&
    manifest.includes('files =') &&
    files['__init__.py'].includes('"application": "blender"');
  if (!version || !isKept) throw new AdapterError('Blender extension manifest or privacy contract is invalid');
  return { version, files };
}

export function assertSameBlenderExtension(one: BlenderExtension, other: BlenderExtension): void {
  if (!blenderExtensionFiles.every((name) => one.files[name].equals(other.files[name]))) {
    throw new AdapterError('Installed Blender extension differs');
  }
}

/** Makes an archive from which Blender can install the extension again. */
export function packBlenderExtension({ files }: BlenderExtension): Promise<Buffer> {
  const zip = new ZipFile();
  // The fixed time keeps the moment of packing out of the archive. The mode is that of a regular
  // file which only its owner may read and write.
  const options = { mtime: new Date('2026-01-01T00:00:00Z'), mode: 0o100600 };
  for (const name of blenderExtensionFiles) zip.addBuffer(files[name], name, options);
  zip.end();
  return buffer(zip.outputStream);
}
