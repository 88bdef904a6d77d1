import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

/** What can be wrong with a folder of resources. */
export type TreeFlaw = 'no folder' | 'a link' | 'closed' | 'other content' | 'no such file';

/**
 * Reads exactly these files. Throws for folders that hold more or less, for links, and for files that are empty or too
 * large.
 */
export async function readExactTree(
  root: string,
  { files, maxFileBytes }: { files: readonly string[]; maxFileBytes: number },
  refusal: (flaw: TreeFlaw, path: string, cause?: unknown) => Error,
): Promise<ReadonlyMap<string, Buffer>> {
  const failsAs = (flaw: TreeFlaw, path: string) => (cause: unknown) => {
    throw refusal(flaw, path, cause);
  };
  for (const [folder, names] of foldersOf(files)) {
    const path = join(root, folder);
    const status = await lstat(path).catch(failsAs('no folder', path));
    if (!status.isDirectory()) throw refusal('a link', path);
    const found = await readdir(path).catch(failsAs('closed', path));
    if (found.sort().join('/') !== [...names].sort().join('/')) throw refusal('other content', path);
  }
  const contents = new Map<string, Buffer>();
  for (const file of files) {
    const path = join(root, file);
    const status = await lstat(path).catch(failsAs('no such file', path));
    if (!status.isFile() || status.size === 0 || status.size > maxFileBytes) {
      throw refusal('no such file', path, new Error('不是限定大小的普通文件'));
    }
    contents.set(file, await readFile(path).catch(failsAs('no such file', path)));
  }
  return contents;
}

/** The names that each folder must contain, outer folders first. */
function foldersOf(files: readonly string[]): ReadonlyMap<string, ReadonlySet<string>> {
  const folders = new Map<string, Set<string>>();
  for (const file of files) {
    for (const [depth, name] of file.split('/').entries()) {
      const folder = file.split('/').slice(0, depth).join('/');
      folders.set(folder, (folders.get(folder) ?? new Set()).add(name));
    }
  }
  return folders;
}
