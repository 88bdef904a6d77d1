import { z } from 'zod';
import type { Clock } from '../../../shared/clock.ts';
import { deepFreeze } from '../../../shared/json.ts';
import { dottedNamePattern } from '../base/dottedName.ts';
import { externalPluginHostStates } from '../base/localLifecycle.ts';
import { versionSchema } from '../base/manifest.ts';
import { toBoundedJson } from '../base/plainJson.ts';
import { PluginError } from '../base/pluginError.ts';
import { PluginStorageError, type PluginStorageManager, type PluginStorageScope } from '../base/storage.ts';
import type { ExternalPluginHostFailure } from './externalHost.ts';

export type ExternalPluginSafetyCode =
  | 'INVALID_PLUGIN'
  | 'DUPLICATE_PLUGIN'
  | 'PLUGIN_NOT_REGISTERED'
  | 'INVALID_STATE'
  | 'STATE_CORRUPT'
  | 'STATE_IO_FAILED'
  | 'SAFE_MODE'
  | 'PERMISSIONS_REVOKED'
  | 'CIRCUIT_OPEN'
  | 'DIAGNOSTIC_TOO_LARGE'
  | 'DIAGNOSTIC_WRITE_FAILED';

export class ExternalPluginSafetyV1Error extends PluginError<ExternalPluginSafetyCode> {
  override readonly name = 'ExternalPluginSafetyV1Error';
}

/** After so many failures within this time, of any version, a plugin stays off until the user switches it on again. */
export const failureWindowMs = 600_000;
export const failureThreshold = 3;
export const maxPlugins = 128;
const maxStoredFailures = 16;
const maxStateBytes = 2 ** 20;

const countedCodes = ['SPAWN_FAILED', 'PROTOCOL_INVALID', 'PROTOCOL_TIMEOUT', 'PROCESS_EXITED', 'HOOK_FAILED'] as const;
const moment = z.iso.datetime({ offset: true });

const failureSchema = z.strictObject({
  occurredAt: moment,
  pluginVersion: versionSchema,
  errorCode: z.enum(countedCodes),
  failedFrom: z.enum(externalPluginHostStates),
});
export type ExternalPluginFailureRecord = z.infer<typeof failureSchema>;

const recordSchema = z.strictObject({
  pluginVersion: versionSchema,
  /** Oldest first. */
  failures: z.array(failureSchema).max(maxStoredFailures),
  /** The plugin does not start while this is set. */
  circuitOpenedAt: moment.nullable(),
  permissionsRevokedAt: moment.nullable(),
});
type ExternalPluginSafetyRecord = z.infer<typeof recordSchema>;

const stateSchema = z.strictObject({
  schemaVersion: z.literal(1),
  safeMode: z
    .strictObject({ enabled: z.boolean(), reason: z.literal('forced').nullable(), changedAt: moment.nullable() })
    .refine(({ enabled, reason }) => enabled === (reason === 'forced'), 'safe mode状态不一致')
    .refine(({ enabled, changedAt }) => enabled === (changedAt !== null), 'safe mode时间不一致'),
  plugins: z
    .record(z.string().regex(dottedNamePattern), recordSchema)
    .refine((plugins) => Object.keys(plugins).length <= maxPlugins, 'external plugin safety记录过多'),
});
export type ExternalPluginSafetyState = z.infer<typeof stateSchema>;

const safeModeOff = { enabled: false, reason: null, changedAt: null } as const;
export const defaultSafetyState: ExternalPluginSafetyState = deepFreeze({
  schemaVersion: 1,
  safeMode: safeModeOff,
  plugins: {},
});

const newRecord = (pluginVersion: string): ExternalPluginSafetyRecord => ({
  pluginVersion,
  failures: [],
  circuitOpenedAt: null,
  permissionsRevokedAt: null,
});

const isCounted = (code: string): code is (typeof countedCodes)[number] => countedCodes.some((known) => known === code);

/** Stores the failures of plugins, so that they count from one start of the application to the next. */
export class ExternalPluginSafetyRepository {
  readonly #scope: PluginStorageScope;
  readonly #clock: Pick<Clock, 'now'>;

  constructor(storage: Pick<PluginStorageManager, 'scope'>, clock: Pick<Clock, 'now'>) {
    this.#scope = storage.scope('host.external-plugin-safety', 1);
    this.#clock = clock;
  }

  async read(): Promise<ExternalPluginSafetyState> {
    return stored(async () => parseState((await this.#scope.read(defaultSafetyState)).data));
  }

  setSafeMode(enabled: boolean): Promise<ExternalPluginSafetyState> {
    return this.#change((state, now) => {
      if (!enabled) state.safeMode = safeModeOff;
      else if (!state.safeMode.enabled) state.safeMode = { enabled, reason: 'forced', changedAt: now };
    });
  }

  recordFailure(failure: ExternalPluginHostFailure): Promise<ExternalPluginSafetyState> {
    const { pluginId, pluginVersion, errorCode, failedFrom } = failure;
    return this.#changePlugin(pluginId, pluginVersion, (record, now) => {
      if (record.circuitOpenedAt !== null || !isCounted(errorCode)) return;
      const since = Date.parse(now) - failureWindowMs;
      const recent = record.failures.filter(({ occurredAt }) => Date.parse(occurredAt) >= since);
      record.failures = [
        ...recent.slice(1 - maxStoredFailures),
        { occurredAt: now, pluginVersion, errorCode, failedFrom },
      ];
      record.circuitOpenedAt = record.failures.length >= failureThreshold ? now : null;
      record.pluginVersion = pluginVersion;
    });
  }

  /** Also replaces a damaged state. */
  resetCircuit(pluginId: string, pluginVersion: string): Promise<ExternalPluginSafetyState> {
    const reset = (record: ExternalPluginSafetyRecord) =>
      Object.assign(record, { pluginVersion, failures: [], circuitOpenedAt: null });
    return this.#changePlugin(pluginId, pluginVersion, reset, { replacesDamaged: true });
  }

  markPermissionsRevoked(pluginId: string, pluginVersion: string): Promise<ExternalPluginSafetyState> {
    return this.#changePlugin(pluginId, pluginVersion, (record, now) => {
      record.permissionsRevokedAt ??= now;
    });
  }

  clearPermissionsRevoked(pluginId: string, pluginVersion: string): Promise<ExternalPluginSafetyState> {
    return this.#changePlugin(pluginId, pluginVersion, (record) => {
      record.permissionsRevokedAt = null;
    });
  }

  #changePlugin(
    pluginId: string,
    pluginVersion: string,
    change: (record: ExternalPluginSafetyRecord, now: string) => void,
    options?: { replacesDamaged: boolean },
  ): Promise<ExternalPluginSafetyState> {
    return this.#change(({ plugins }, now) => {
      const record = plugins[pluginId] ?? newRecord(pluginVersion);
      change(record, now);
      plugins[pluginId] = record;
    }, options);
  }

  #change(
    change: (state: ExternalPluginSafetyState, now: string) => void,
    { replacesDamaged = false } = {},
  ): Promise<ExternalPluginSafetyState> {
    return stored(async () => {
      const now = momentOf(this.#clock);
      const apply = (old: unknown) => {
        const isDamaged = replacesDamaged && !stateSchema.safeParse(old).success;
        const state = stateSchema.parse(isDamaged ? defaultSafetyState : old);
        change(state, now);
        return stateSchema.parse(state);
      };
      return parseState((await this.#scope.update(defaultSafetyState, apply, { replacesDamaged })).data);
    });
  }
}

export function momentOf(clock: Pick<Clock, 'now'>): string {
  const now = new Date(clock.now());
  if (Number.isNaN(now.getTime())) throw new ExternalPluginSafetyV1Error('STATE_IO_FAILED', null, '系统时间无效');
  return now.toISOString();
}

function parseState(data: unknown): ExternalPluginSafetyState {
  const state = stateSchema.safeParse(data);
  if (state.success) return deepFreeze(toBoundedJson(state.data, maxStateBytes));
  throw new ExternalPluginSafetyV1Error('STATE_CORRUPT', null, 'external plugin safety状态损坏', state.error);
}

async function stored<Result>(operation: () => Promise<Result>): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    if (error instanceof ExternalPluginSafetyV1Error) throw error;
    const isStorage = error instanceof PluginStorageError;
    const isCorrupt = isStorage && ['CORRUPT_STORAGE', 'FUTURE_SCHEMA', 'INVALID_DATA'].includes(error.code);
    const complaint = isStorage ? 'external plugin safety状态不可用' : 'external plugin safety操作失败';
    throw new ExternalPluginSafetyV1Error(isCorrupt ? 'STATE_CORRUPT' : 'STATE_IO_FAILED', null, complaint, error);
  }
}
