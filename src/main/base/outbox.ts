import { lstat, open, opendir, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { parseJson } from '../../shared/json.ts';
import { isMissing, readSafely } from './realFile.ts';

/** Files of one pass; the others wait for the next. */
const batchSize = 100;
const limitBytes = 16_384;
const looksAtOnce = 16;

export interface WaitingEvent<Event> {
  path: string;
  event: Event;
  /** When its file was written, by the clock of the disk. */
  writtenAt: number;
}

export interface OutboxGiven<Event> {
  /** The first is our own, the others belong to applications. */
  folders: readonly string[];
  /** Matches the names of event files. Other files are left alone. */
  names: RegExp;
  /** Throws for a record that is not an event. */
  parse: (record: unknown) => Event;
  /**
   * Returns whether the event changed anything. The file is deleted in any case, also when this throws, except for an
   * error with the `runtimeCode` or `code` DEPENDENCY_UNAVAILABLE: then the event is tried again.
   */
  apply: (waiting: WaitingEvent<Event>) => boolean | Promise<boolean>;
  /** Called when the events of a pass are applied and their files still exist: the moment to save a state. */
  onPassed?: () => void;
  /** Called for each event that changed something, after its file is deleted. */
  onApplied: (waiting: WaitingEvent<Event>) => void;
  /** Called for a file that is not an event or could not be applied. The panels of applications show it. */
  onInvalid?: () => void;
  /** Order of the events within a pass, since a folder lists its files in any order. */
  order: (a: WaitingEvent<Event>, b: WaitingEvent<Event>) => number;
  /**
   * For applications: reads the oldest files first. Those of agents come as the folder lists them, which costs less.
   */
  oldestFirst?: boolean;
  /** For applications: refuses a folder that is a symbolic link. For agents the user may have made one. */
  refusesLinks?: boolean;
  /** Folders whose writers cannot rename a finished file into place: invalid JSON is read again in the next pass. */
  writtenInPlace?: readonly string[];
  /** For applications: called once for each of their folders that cannot be read. The others go on. */
  onUnusable?: (folder: string, error: unknown) => void;
}

interface Found {
  path: string;
  name: string;
  /** When it was written. Only looked up for `oldestFirst`. */
  at: number;
}

interface Folder {
  path: string;
  /** Its modification time when it was last listed. */
  seen: bigint | undefined;
  isQuiet: boolean;
}

const errorCode = (error: unknown) => (error as { code?: unknown } | null)?.code;
const mustWait = (error: unknown) =>
  errorCode(error) === 'DEPENDENCY_UNAVAILABLE' ||
  (error as { runtimeCode?: unknown } | null)?.runtimeCode === 'DEPENDENCY_UNAVAILABLE';

/** Reads folders into which other programs drop events, each as one small file that was renamed to its final name. */
export class Outbox<Event> {
  readonly #given: OutboxGiven<Event>;
  readonly #folders: Folder[];
  /** Listed, but not read yet. */
  #found: Found[] = [];
  /** Events that wait for a missing dependency. They are read in addition to the files of a pass. */
  readonly #kept = new Set<string>();
  /** What cannot be deleted, such as a folder with the name of an event. */
  readonly #stuck = new Set<string>();
  readonly #unusable = new Set<string>();
  /** Files that were perhaps seen while they were written. */
  readonly #unfinished = new Set<string>();

  constructor(given: OutboxGiven<Event>) {
    this.#given = given;
    this.#folders = given.folders.map((path) => ({ path, seen: undefined, isQuiet: false }));
  }

  /** Reads a limited number of events and returns whether more are waiting. Never rejects. Calls must not overlap. */
  async pass(): Promise<boolean> {
    let fresh: string[];
    try {
      fresh = await this.#next();
    } catch {
      return false;
    }
    const waiting: WaitingEvent<Event>[] = [];
    // The kept ones are older.
    for (const path of [...[...this.#kept].slice(0, batchSize), ...fresh]) {
      const one = await this.#read(path);
      if (one) waiting.push(one);
    }
    waiting.sort(this.#given.order);
    const taken: { one: WaitingEvent<Event>; hasChanged: boolean }[] = [];
    for (const one of waiting) {
      const hasChanged = await this.#apply(one);
      if (hasChanged !== undefined) taken.push({ one, hasChanged });
    }
    if (taken.some(({ hasChanged }) => hasChanged)) this.#given.onPassed?.();
    for (const { one, hasChanged } of taken) {
      if (!(await this.#remove(one.path))) this.#given.onInvalid?.();
      else if (hasChanged) this.#given.onApplied(one);
    }
    return fresh.length === batchSize;
  }

  async #next(): Promise<string[]> {
    if (this.#found.length === 0) {
      for (const folder of this.#folders) {
        try {
          this.#found.push(...(await this.#list(folder)));
        } catch (error) {
          if (folder === this.#folders[0] || !this.#given.onUnusable) throw error;
          if (!this.#unusable.has(folder.path)) this.#given.onUnusable(folder.path, error);
          this.#unusable.add(folder.path);
        }
      }
      if (this.#given.oldestFirst) await learnAges(this.#found);
    }
    const [next, later] = split(this.#found, batchSize);
    this.#found = later;
    return next.map(({ path }) => path);
  }

  /** Skips a folder that did not change since it was last listed. */
  async #list(folder: Folder): Promise<Found[]> {
    const { names, oldestFirst = false, refusesLinks = false } = this.#given;
    const state = await lstat(folder.path, { bigint: true }).catch((error) => {
      if (isMissing(error)) return undefined;
      throw error;
    });
    if (!state) return [];
    if (refusesLinks && !state.isDirectory()) throw new Error('The outbox is no real folder');
    // Changes within one tick of the disk's clock have the same time: only a second look proves that nothing came.
    const isUnchanged = folder.seen === state.mtimeNs && state.isDirectory();
    if (isUnchanged && folder.isQuiet) return [];
    const found: Found[] = [];
    for await (const { name } of await opendir(folder.path, { bufferSize: 256 })) {
      const path = join(folder.path, name);
      if (!names.test(name) || this.#kept.has(path) || this.#stuck.has(path)) continue;
      found.push({ path, name, at: 0 });
      if (!oldestFirst && found.length === batchSize) break;
    }
    folder.isQuiet = isUnchanged && found.length === 0;
    folder.seen = state.mtimeNs;
    return found;
  }

  async #read(path: string): Promise<WaitingEvent<Event> | undefined> {
    try {
      const file = await open(path, readSafely);
      try {
        const state = await file.stat();
        if (!state.isFile() || state.size > limitBytes) throw new Error('Not an event');
        const record = parseJson(await file.readFile('utf8'));
        if (record === undefined && this.#mayBeUnfinished(path)) return undefined;
        const event = this.#given.parse(record);
        return { path, event, writtenAt: state.mtimeMs };
      } finally {
        await file.close();
      }
    } catch (error) {
      if (isMissing(error)) this.#kept.delete(path);
      else await this.#reject(path);
      return undefined;
    }
  }

  #mayBeUnfinished(path: string): boolean {
    if (this.#unfinished.has(path) || !this.#given.writtenInPlace?.includes(dirname(path))) return false;
    this.#unfinished.add(path);
    return true;
  }

  /** Returns whether the event changed anything, or undefined when it could not be applied. */
  async #apply(waiting: WaitingEvent<Event>): Promise<boolean | undefined> {
    const { path } = waiting;
    try {
      return await this.#given.apply(waiting);
    } catch (error) {
      this.#kept.delete(path);
      // Added anew, it moves to the end of the set.
      if (mustWait(error)) this.#kept.add(path);
      else await this.#reject(path);
      return undefined;
    }
  }

  async #reject(path: string): Promise<void> {
    await this.#remove(path);
    this.#given.onInvalid?.();
  }

  /** Returns whether the file is gone. */
  async #remove(path: string): Promise<boolean> {
    this.#kept.delete(path);
    this.#unfinished.delete(path);
    try {
      await unlink(path);
    } catch (error) {
      if (!isMissing(error)) this.#stuck.add(path);
    }
    return !this.#stuck.has(path);
  }
}

async function learnAges(found: readonly Found[]): Promise<void> {
  for (let begin = 0; begin < found.length; begin += looksAtOnce) {
    const some = found.slice(begin, begin + looksAtOnce);
    // The age of a file that was deleted meanwhile does not matter.
    const learn = async (one: Found) => {
      one.at = (await lstat(one.path).catch(() => undefined))?.mtimeMs ?? 0;
    };
    await Promise.all(some.map(learn));
  }
}

const byText = (a: string, b: string) => (a < b ? -1 : Number(a > b));
const isBefore = (a: Found, b: Found) => (a.at - b.at || byText(a.name, b.name) || byText(a.path, b.path)) < 0;

/** Splits off the oldest files, sorted. Sorting all of them would block the process when thousands wait. */
function split(found: readonly Found[], count: number): [oldest: Found[], rest: Found[]] {
  const oldest: Found[] = [];
  for (const one of found) {
    if (oldest.length === count && !isBefore(one, oldest[count - 1]!)) continue;
    let place = oldest.length;
    while (place > 0 && isBefore(one, oldest[place - 1]!)) place -= 1;
    oldest.splice(place, 0, one);
    if (oldest.length > count) oldest.pop();
  }
  const taken = new Set(oldest);
  return [oldest, found.filter((one) => !taken.has(one))];
}
