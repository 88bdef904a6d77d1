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

export interface OutboxOptions<Event> {
  /** The first is our own, the others belong to applications. */
  folders: readonly string[];
  /** Which files are events. All others stay as they are. */
  names: RegExp;
  /** Throws for a record that is none. */
  parse: (record: unknown) => Event;
  /**
   * Answers whether the event changed anything. Its file goes, whatever the answer is or when this fails; only after a
   * failure with the `runtimeCode` or `code` DEPENDENCY_UNAVAILABLE it is tried again.
   */
  apply: (waiting: WaitingEvent<Event>) => boolean | Promise<boolean>;
  /** All events of a pass are applied, and their files still there: whoever keeps a state on the disk writes it now. */
  onPassed?: () => void;
  /** The event has changed something, and its file is gone. */
  onApplied: (waiting: WaitingEvent<Event>) => void;
  /** For applications, whose panels show it: a file was no event, or its event could not be applied. */
  onInvalid?: () => void;
  /** Events that are read together are applied in this order, since a folder lists its files in any. */
  order: (a: WaitingEvent<Event>, b: WaitingEvent<Event>) => number;
  /** For applications: the oldest files come first. Agents are read as the folder lists them, which costs less. */
  oldestFirst?: boolean;
  /** For applications: a folder has to be a real one. Agents take a link that the user has put there. */
  refusesLinks?: boolean;
  /** Folders whose writers cannot rename: what is no JSON yet gets a second look in the next pass. */
  writtenInPlace?: readonly string[];
  /** For applications: one of the other folders cannot be used. Told once for each; the rest goes on. */
  onUnusable?: (folder: string, error: unknown) => void;
}

interface Found {
  path: string;
  name: string;
  /** When it was written, as far as that counts. */
  at: number;
}

interface Folder {
  path: string;
  /** When it changed last, as far as it was looked through with nothing left in it. */
  seen: bigint | undefined;
  isQuiet: boolean;
}

const errorCode = (error: unknown) => (error as { code?: unknown } | null)?.code;
const mustWait = (error: unknown) =>
  errorCode(error) === 'DEPENDENCY_UNAVAILABLE' ||
  (error as { runtimeCode?: unknown } | null)?.runtimeCode === 'DEPENDENCY_UNAVAILABLE';

/** Folders into which other programs drop events, each as one small file that was renamed to its final name. */
export class Outbox<Event> {
  readonly #options: OutboxOptions<Event>;
  readonly #folders: Folder[];
  /** Files that were found, for as long as it takes to read them. */
  #found: Found[] = [];
  /** Events that nobody could take yet. They take no other's place in a pass. */
  readonly #kept = new Set<string>();
  /** What cannot be deleted, such as a folder with the name of an event. */
  readonly #stuck = new Set<string>();
  readonly #unusable = new Set<string>();
  /** Files that were perhaps seen while they were written. */
  readonly #unfinished = new Set<string>();

  constructor(options: OutboxOptions<Event>) {
    this.#options = options;
    this.#folders = options.folders.map((path) => ({ path, seen: undefined, isQuiet: false }));
  }

  /** Reads a limited number of events. Answers whether more are waiting. One pass at a time; never fails. */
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
    waiting.sort(this.#options.order);
    const taken: { one: WaitingEvent<Event>; hasChanged: boolean }[] = [];
    for (const one of waiting) {
      const hasChanged = await this.#apply(one);
      if (hasChanged !== undefined) taken.push({ one, hasChanged });
    }
    if (taken.some(({ hasChanged }) => hasChanged)) this.#options.onPassed?.();
    for (const { one, hasChanged } of taken) {
      if (!(await this.#remove(one.path))) this.#options.onInvalid?.();
      else if (hasChanged) this.#options.onApplied(one);
    }
    return fresh.length === batchSize;
  }

  async #next(): Promise<string[]> {
    if (this.#found.length === 0) {
      for (const folder of this.#folders) {
        try {
          this.#found.push(...(await this.#list(folder)));
        } catch (error) {
          if (folder === this.#folders[0] || !this.#options.onUnusable) throw error;
          if (!this.#unusable.has(folder.path)) this.#options.onUnusable(folder.path, error);
          this.#unusable.add(folder.path);
        }
      }
      if (this.#options.oldestFirst) await learnAges(this.#found);
    }
    const [next, later] = split(this.#found, batchSize);
    this.#found = later;
    return next.map(({ path }) => path);
  }

  /** A folder that did not change since it was looked through is not looked through again. */
  async #list(folder: Folder): Promise<Found[]> {
    const { names, oldestFirst = false, refusesLinks = false } = this.#options;
    const state = await lstat(folder.path, { bigint: true }).catch((error) => {
      if (isMissing(error)) return undefined;
      throw error;
    });
    if (!state) return [];
    if (refusesLinks && !state.isDirectory()) throw new Error('The outbox is no real folder');
    // Two changes within one tick of the disk's clock look like one: the second look is the one that counts.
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
        const event = this.#options.parse(record);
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
    if (this.#unfinished.has(path) || !this.#options.writtenInPlace?.includes(dirname(path))) return false;
    this.#unfinished.add(path);
    return true;
  }

  /** Whether it has changed anything. None for an event that could not be applied. */
  async #apply(waiting: WaitingEvent<Event>): Promise<boolean | undefined> {
    const { path } = waiting;
    try {
      return await this.#options.apply(waiting);
    } catch (error) {
      this.#kept.delete(path);
      // At the end of the line.
      if (mustWait(error)) this.#kept.add(path);
      else await this.#reject(path);
      return undefined;
    }
  }

  async #reject(path: string): Promise<void> {
    await this.#remove(path);
    this.#options.onInvalid?.();
  }

  /** Whether it is gone, by whomever. */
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
    // One that has gone meanwhile is as old as any.
    const learn = async (one: Found) => {
      one.at = (await lstat(one.path).catch(() => undefined))?.mtimeMs ?? 0;
    };
    await Promise.all(some.map(learn));
  }
}

const byText = (a: string, b: string) => (a < b ? -1 : Number(a > b));
const isBefore = (a: Found, b: Found) => (a.at - b.at || byText(a.name, b.name) || byText(a.path, b.path)) < 0;

/** The oldest few in their order, and the rest. To sort them all would hold everybody up when thousands wait. */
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
