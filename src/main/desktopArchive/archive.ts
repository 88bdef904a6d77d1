import { lstat, mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, join, parse, resolve } from 'node:path';
import type { DesktopArchiveErrorCode } from '../../shared/errors.ts';
import { archiveFailure, type DesktopArchiveResult } from '../../shared/petWindow.ts';
import { moveWithoutReplacing } from './moveWithoutReplacing.ts';

const lastNumber = 9999;

export interface ArchiveRequest {
  desktopPath: string;
  folderName: string;
  /** Exactly as they were dropped: a name may end in a space. */
  sourcePaths: readonly string[];
}

/** Moves things that lie on the desktop into one folder there. Two requests must not run at the same time. */
export async function archiveDesktopItems(request: ArchiveRequest): Promise<DesktopArchiveResult> {
  const { folderName } = request;
  const desktop = resolve(request.desktopPath);
  const destination = join(desktop, folderName);
  const sources = request.sourcePaths.map((path) => resolve(path));
  const refusal = (await findFault(sources, desktop, destination)) ?? (await ensureFolder(destination));
  if (refusal) return archiveFailure(folderName, sources.length, refusal);

  const result: DesktopArchiveResult = { folderName, movedCount: 0, renamedCount: 0, failedCount: 0 };
  for (const source of sources) {
    try {
      const name = await moveInto(destination, source);
      result.movedCount += 1;
      if (name !== basename(source)) result.renamedCount += 1;
    } catch {
      result.failedCount += 1;
      result.errorCode = 'MOVE_FAILED';
    }
  }
  return result;
}

async function findFault(
  sources: readonly string[],
  desktop: string,
  destination: string,
): Promise<DesktopArchiveErrorCode | undefined> {
  const seen = new Set([destination]);
  for (const source of sources) {
    if (seen.has(source)) return 'INVALID_SOURCE';
    seen.add(source);
    if (dirname(source) !== desktop) return 'SOURCE_NOT_ON_DESKTOP';
    if (!(await lstat(source).catch(() => undefined))) return 'INVALID_SOURCE';
  }
  return undefined;
}

async function ensureFolder(path: string): Promise<DesktopArchiveErrorCode | undefined> {
  // When something is there, or comes there meanwhile, the look afterwards tells what it is.
  await mkdir(path).catch(() => {});
  const found = await lstat(path).catch(() => undefined);
  return found?.isDirectory() ? undefined : 'DESTINATION_UNAVAILABLE';
}

/** Returns the item's new name. */
async function moveInto(folder: string, source: string): Promise<string> {
  const taken = new Set(await readdir(folder));
  for (const name of namesFor(basename(source))) {
    if (!taken.has(name) && (await moveWithoutReplacing(source, join(folder, name)))) return name;
  }
  throw new Error('无法分配不重复的目标名称');
}

/** "report.pdf", "report (2).pdf", "report (3).pdf" ... */
function* namesFor(name: string): Generator<string> {
  yield name;
  const { name: base, ext } = parse(name);
  for (let number = 2; number <= lastNumber; number++) yield `${base} (${number})${ext}`;
}
