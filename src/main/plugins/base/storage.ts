/*
 * Keeps one JSON document per plugin, as `state.json` in a folder named by the plugin's id. The
 * manager checks id and schema version and hands out one scope per plugin, whose queue runs reads,
 * writes and updates one after another. A change bounds its data, loads the newest readable
 * version, takes it through the migrations up to the scope's schema version, and saves an envelope
 * with the next revision. Failures carry a code, which tells a damaged document from one that the
 * system did not let us read.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import type { Clock } from '../../../shared/clock.ts';
import { deepFreeze } from '../../../shared/json.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Disk } from '../../base/disk.ts';
import type { Log } from '../../base/log.ts';
import { statusOf } from '../../base/realFile.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import { StateFile } from '../../base/stateFile.ts';
import { dottedNamePattern } from './dottedName.ts';
import { PluginJsonError, toBoundedJson } from './plainJson.ts';
import { PluginError } from './pluginError.ts';

/**
 * The first three are thrown at once by `scope`; the others reject the promises of `read`, `write`
 * and `update`.
 */
export type PluginStorageCode =
  | 'INVALID_PLUGIN_ID'
  | 'INVALID_SCHEMA_VERSION'
  | 'INVALID_MIGRATION'
  | 'INVALID_DATA'
  | 'DATA_TOO_LARGE'
  | 'CORRUPT_STORAGE'
  | 'FUTURE_SCHEMA'
  | 'MIGRATION_MISSING'
  | 'MIGRATION_FAILED'
  | 'IO_FAILED';

export class PluginStorageError extends PluginError<PluginStorageCode> {
  override readonly name = 'PluginStorageError';
}

/** Brings data from one version to the next. It may change what it is given. */
export interface PluginStorageMigration {
  fromVersion: number;
  toVersion: number;
  migrate(data: unknown): unknown;
}

export interface PluginStorageResult {
  readonly schemaVersion: number;
  /** Counts the changes; 0 while nothing is stored. */
  readonly revision: number;
  readonly data: unknown;
  /** The newest version was damaged; this is the one before. */
  readonly recoveredFromBackup: boolean;
}

/**
 * Limits the data without its envelope. A string of 1,048,574 ASCII letters just fits, since its
 * two quotes count.
 */
const maxDataBytes = 1024 * 1024;
const maxSchemaVersion = 10_000;

/**
 * A file that breaks one of these rules counts as damaged, even by one unknown field. A field
 * added to the saved envelope must therefore be added here too.
 */
const envelopeFields = z.strictObject({
  schemaVersion: z.int().min(0),
  revision: z.int().min(0),
  updatedAt: z.string().refine((text) => !Number.isNaN(Date.parse(text))),
  data: z.unknown(),
});
type PluginStorageEnvelope = z.infer<typeof envelopeFields>;

/**
 * Throws for text that is no JSON, has a wrong envelope or holds too much data. `readable` turns
 * that into undefined, and `#load` goes on to the next version.
 */
export function parseStorageEnvelope(text: string): PluginStorageEnvelope {
  const envelope = envelopeFields.parse(JSON.parse(text));
  return { ...envelope, data: toBoundedJson(envelope.data, maxDataBytes) };
}

interface StorageGiven {
  clock: Pick<Clock, 'now'>;
  log: Pick<Log, 'logError'>;
  disk?: Disk;
}

/** One small document for each plugin, in a folder of its own. */
export class PluginStorageManager {
  readonly #given: StorageGiven & { rootDirectory: string };
  /**
   * A second scope for the same plugin would have a queue of its own, and their updates could
   * overwrite each other.
   */
  readonly #scopes = new Map<string, PluginStorageScope>();

  constructor(given: StorageGiven & { rootDirectory: string }) {
    this.#given = given;
  }

  /** Returns the same scope for the same plugin, so that changes of its document wait for each other. */
  scope(
    pluginId: string,
    schemaVersion: number,
    migrations: readonly PluginStorageMigration[] = [],
  ): PluginStorageScope {
    // The id becomes a folder name, so it is checked before `join` sees it: '../outside' would
    // lead out of the root.
    if (!dottedNamePattern.test(pluginId)) {
      throw new PluginStorageError('INVALID_PLUGIN_ID', null, `无效插件 ID：${pluginId}`);
    }
    if (!Number.isInteger(schemaVersion) || schemaVersion < 0 || schemaVersion > maxSchemaVersion) {
      throw new PluginStorageError('INVALID_SCHEMA_VERSION', pluginId, `无效 storage schema：${schemaVersion}`);
    }
    const open = this.#scopes.get(pluginId);
    if (open) {
      open.assertSame(schemaVersion, migrations);
      return open;
    }
    const directory = join(this.#given.rootDirectory, pluginId);
    const scope = new PluginStorageScope({ ...this.#given, pluginId, schemaVersion, migrations, directory });
    // Kept only once the constructor has accepted the migrations, so a refused call does not block
    // the id.
    this.#scopes.set(pluginId, scope);
    return scope;
  }
}

/**
 * The two flags exist in memory only; they tell `read` whether the file needs saving.
 */
interface Stored extends PluginStorageEnvelope {
  isBackup: boolean;
  isMigrated: boolean;
}

/** The document of one plugin. It is read from the disk each time, and changes wait for earlier ones. */
export class PluginStorageScope {
  readonly #pluginId: string;
  readonly #path: string;
  readonly #schemaVersion: number;
  readonly #migrations = new Map<number, PluginStorageMigration>();
  readonly #clock: Pick<Clock, 'now'>;
  readonly #file: StateFile<PluginStorageEnvelope>;
  /**
   * Reads wait here too, because a read may save a recovered or migrated document.
   */
  readonly #queue = new SerialQueue();

  constructor(
    given: StorageGiven & {
      pluginId: string;
      directory: string;
      schemaVersion: number;
      migrations: readonly PluginStorageMigration[];
    },
  ) {
    const { pluginId, directory, clock, log, disk } = given;
    this.#pluginId = pluginId;
    this.#path = join(directory, 'state.json');
    this.#schemaVersion = given.schemaVersion;
    this.#clock = clock;
    for (const step of given.migrations) {
      const { fromVersion: from, toVersion: to } = step;
      // Steps may come in any order and with gaps; a gap is noticed only when a document needs the
      // missing step.
      if (!Number.isInteger(from) || from < 0 || to !== from + 1 || this.#migrations.has(from)) {
        throw this.#error('INVALID_MIGRATION', `无效或重复 storage migration：${from} -> ${to}`);
      }
      this.#migrations.set(from, step);
    }
    this.#file = new StateFile({
      path: this.#path,
      parse: parseStorageEnvelope,
      format: (envelope) => `${JSON.stringify(envelope)}\n`,
      folder: 'close',
      temporary: () => join(directory, `.state.${process.pid}.${clock.now()}.${randomBytes(8).toString('hex')}.tmp`),
      report: (trouble, error) => log.logError('plugins.storageFailed', error, { pluginId, trouble }),
      clock,
      disk,
    });
  }

  /** Throws when two users of one document expect different versions or migrations of it. */
  assertSame(schemaVersion: number, migrations: readonly PluginStorageMigration[]): void {
    const id = this.#pluginId;
    if (schemaVersion !== this.#schemaVersion) {
      throw this.#error('INVALID_SCHEMA_VERSION', `同一插件不能同时打开多个 storage schema：${id}`);
    }
    if (stepsOf(migrations) !== stepsOf([...this.#migrations.values()])) {
      throw this.#error('INVALID_MIGRATION', `同一插件不能以不同 migration 集合重复打开 storage：${id}`);
    }
  }

  /** Returns the stored data or, without storing it, the default. */
  async read(defaultData: unknown): Promise<PluginStorageResult> {
    // Checked first, so a default that could not be stored is refused even when a document exists.
    const data = this.#bounded(defaultData);
    return this.#queue.run(async () => {
      const stored = await this.#load();
      if (!stored) return this.#resultOf({ revision: 0, data });
      if (stored.isBackup || stored.isMigrated) {
        try {
          // A recovered document is saved under the revision it had; a migrated one already
          // carries the next.
          this.#save(stored);
        } catch {
          // The data itself is good. The next read tries again to repair the file.
        }
      }
      return this.#resultOf(stored);
    });
  }

  async write(data: unknown): Promise<PluginStorageResult> {
    const next = this.#bounded(data);
    // The old data is dropped but still loaded: the next revision is counted from it, and a
    // damaged document or one of a later schema must stop the write.
    return this.#queue.run(async () => this.#replace(await this.#load(), next));
  }

  /**
   * Stores what `change` returns for the current data. Throws for a damaged document, except with `replacesDamaged`:
   * then the document is put aside, and `change` gets the default.
   */
  async update(
    defaultData: unknown,
    change: (data: unknown) => unknown,
    { replacesDamaged = false } = {},
  ): Promise<PluginStorageResult> {
    const initial = this.#bounded(defaultData);
    // Loading, changing and saving are one job of the queue, so that the next update starts from
    // the result of this one.
    return this.#queue.run(async () => {
      const stored = await this.#load(replacesDamaged);
      let next: unknown;
      try {
        next = await change(stored ? stored.data : initial);
      } catch (error) {
        const reason = messageOf(error);
        throw this.#error('INVALID_DATA', `插件 storage updater 失败：${reason}`, error);
      }
      // Outside the `try`, so that data over the limit keeps its own code and is not reported as a
      // failure of `change`.
      return this.#replace(stored, this.#bounded(next));
    });
  }

  async #load(replacesDamaged = false): Promise<Stored | undefined> {
    try {
      // Without `state.json` the document counts as absent, even if a backup lies beside it, and
      // revisions start again at 1.
      if (!statusOf(this.#path)) return undefined;
      for (const { isBackup, read } of this.#file.versions()) {
        const envelope = readable(read);
        // The `await` keeps a rejected migration inside this `try`. Its error ends the loading: a
        // backup stands in for a damaged version, not for one that cannot be migrated.
        if (envelope) return await this.#migrate({ ...envelope, isBackup, isMigrated: false });
      }
    } catch (error) {
      if (error instanceof PluginStorageError) throw error;
      throw this.#error('IO_FAILED', `插件 storage 读取失败：${this.#pluginId}`, error);
    }
    // Reached only when no version could be parsed, so `replacesDamaged` does not override a later
    // schema or a missing migration.
    if (replacesDamaged) return undefined;
    throw this.#error('CORRUPT_STORAGE', `插件 storage 损坏且没有可用备份：${this.#pluginId}`);
  }

  /**
   * Works in memory and leaves saving to the caller. From version 0 to 2 it runs 0 -> 1 and 1 ->
   * 2, yet the revision rises just once, say from 7 to 8.
   */
  async #migrate(stored: Stored): Promise<Stored> {
    const [id, stop] = [this.#pluginId, this.#schemaVersion];
    const { schemaVersion: start } = stored;
    if (start > stop) throw this.#error('FUTURE_SCHEMA', `插件 storage schema ${start} 高于当前 ${stop}`);
    if (start === stop) return stored;
    let { data } = stored;
    for (let from = start; from < stop; from++) {
      const step = this.#migrations.get(from);
      if (!step) throw this.#error('MIGRATION_MISSING', `缺少 ${id} storage migration：${from} -> ${from + 1}`);
      try {
        data = this.#bounded(await step.migrate(data));
      } catch (error) {
        if (error instanceof PluginStorageError) throw error;
        throw this.#error('MIGRATION_FAILED', `${id} storage migration 失败：${from} -> ${from + 1}`, error);
      }
    }
    return { ...this.#nextEnvelope(stored, data), isBackup: stored.isBackup, isMigrated: true };
  }

  #replace(stored: Stored | undefined, data: unknown): PluginStorageResult {
    const envelope = this.#nextEnvelope(stored, data);
    this.#save(envelope);
    // A change that started from the backup reports `recoveredFromBackup` as well.
    return this.#resultOf({ ...envelope, isBackup: stored?.isBackup });
  }

  #nextEnvelope(stored: PluginStorageEnvelope | undefined, data: unknown): PluginStorageEnvelope {
    const updatedAt = new Date(this.#clock.now()).toISOString();
    return { schemaVersion: this.#schemaVersion, revision: (stored?.revision ?? 0) + 1, updatedAt, data };
  }

  /**
   * Picks the four fields by name: a `Stored` also has two flags, and the strict envelope would
   * reject them at the next read.
   */
  #save({ schemaVersion, revision, updatedAt, data }: PluginStorageEnvelope): void {
    try {
      this.#file.save({ schemaVersion, revision, updatedAt, data });
    } catch (error) {
      throw this.#error('IO_FAILED', `插件 storage 写入失败：${this.#pluginId}`, error);
    }
  }

  #resultOf({ revision, data, isBackup = false }: Pick<Stored, 'revision' | 'data'> & { isBackup?: boolean }) {
    return deepFreeze({ schemaVersion: this.#schemaVersion, revision, data, recoveredFromBackup: isBackup });
  }

  #bounded(data: unknown): unknown {
    try {
      return toBoundedJson(data, maxDataBytes);
    } catch (error) {
      const isTooLarge = error instanceof PluginJsonError && error.code === 'JSON_TOO_LARGE';
      const code = isTooLarge ? 'DATA_TOO_LARGE' : 'INVALID_DATA';
      throw this.#error(code, `插件 storage 数据无效：${this.#pluginId}`, error);
    }
  }

  #error(code: PluginStorageCode, message: string, cause?: unknown): PluginStorageError {
    return new PluginStorageError(code, this.#pluginId, message, cause);
  }
}

/** Undefined for a damaged file. Throws for one that the system does not let us read: it may well be whole. */
function readable<Content>(read: () => Content): Content | undefined {
  try {
    return read();
  } catch (error) {
    // Errors of system calls carry `syscall`; those of parsing and of the checks on the content do
    // not.
    if ((error as NodeJS.ErrnoException).syscall !== undefined) throw error;
    return undefined;
  }
}

/**
 * Gives text such as '0->1,1->2', whatever the order of the list. The functions are left out, so a
 * scope opened again keeps those it was first given. The copy is needed because `sort` works in
 * place.
 */
function stepsOf(migrations: readonly PluginStorageMigration[]): string {
  return [...migrations]
    .sort((a, b) => a.fromVersion - b.fromVersion)
    .map(({ fromVersion, toVersion }) => `${fromVersion}->${toVersion}`)
    .join(',');
}
