/*
 * Controls whether one fixed plugin is installed, switched on and running, by combining three
 * sources: the installer's snapshot, a saved on/off entry and the supervisor's live diagnostics.
 * Each public operation runs as one job in a serial queue, so its checks and the changes based on
 * them are not interleaved with another operation. Operations that change the installed version
 * require an inactive host, then record the new version as off. Starting is separate: it needs a
 * saved entry bound to the exact installed version, and passes the signer and permission checks
 * again. Results end in a frozen snapshot built from freshly read state.
 */
import { isAbsolute } from 'node:path';
import { z } from 'zod';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { deepFreeze } from '../../../shared/json.ts';
import { sha256Digest } from '../../../shared/schemas.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import { computeManifestSecurityProfile } from '../base/distribution.ts';
import { dottedNamePattern } from '../base/dottedName.ts';
import {
  type InstalledPluginSnapshot,
  type InstalledPluginVersion,
  type PluginInstallResult,
  type PluginRollbackResult,
  type PluginUninstallResult,
  uuidV4Pattern,
} from '../base/installedPlugin.ts';
import type { LocalPluginLifecycle, LocalPluginLifecycleSnapshot } from '../base/localLifecycle.ts';
import { type PluginManifest, signingKeyIdSchema } from '../base/manifest.ts';
import { PluginError } from '../base/pluginError.ts';
import { PluginStorageError, type PluginStorageManager, type PluginStorageScope } from '../base/storage.ts';
import type { ExternalPluginGiven, ExternalPluginHostSnapshot } from './externalHost.ts';
import type { ExternalPluginDiagnosticEntry, ExternalPluginSafetySupervisor } from './safetySupervisor.ts';

type LocalPluginLifecycleCode =
  | 'INVALID_CONFIGURATION'
  | 'INVALID_LOCAL_FILE'
  | 'NOT_INSTALLED'
  | 'WRONG_PLUGIN'
  | 'WRONG_SIGNER'
  | 'MANIFEST_PROFILE_CHANGED'
  | 'EXPLICIT_ENABLE_REQUIRED'
  | 'ALREADY_ENABLED'
  | 'PLUGIN_RUNNING'
  | 'STATE_MISMATCH'
  | 'STATE_UNAVAILABLE'
  | 'ROLLBACK_UNAVAILABLE';

export class LocalPluginLifecycleV1Error extends PluginError<LocalPluginLifecycleCode> {
  override readonly name = 'LocalPluginLifecycleV1Error';
}

/**
 * The part of a package that is judged before it is accepted. An installed version is reduced to
 * the same signer shape, so both go through one check.
 */
interface VerifiedPackage {
  readonly manifest: PluginManifest;
  readonly signer: { readonly keyId: string; readonly publicKeySha256: string };
}

/**
 * What the lifecycle needs from the installer. It throws from `onVerified` to refuse a package,
 * and treats a null from rollback or uninstall as nothing having been changed.
 */
export interface LocalPluginInstaller {
  readInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null>;
  installArchiveForPlugin(
    path: string,
    pluginId: string,
    onVerified: (verified: VerifiedPackage) => void,
  ): Promise<PluginInstallResult>;
  rollbackToPrevious(pluginId: string, currentInstallId: string): Promise<PluginRollbackResult | null>;
  uninstallPlugin(pluginId: string, currentInstallId: string): Promise<PluginUninstallResult | null>;
}

/**
 * `installed` is left out because it changes over time: the current snapshot is added at each
 * registration with the supervisor.
 */
interface LocalPluginLifecycleGiven extends Omit<ExternalPluginGiven, 'installed'> {
  readonly pluginId: string;
  /** The key that must have signed the package, and the digest of the permissions that it must have. */
  readonly expectedSignerKeyId: string;
  readonly expectedSignerPublicKeySha256: string;
  readonly expectedManifestContractSha256: string;
  /** The same storage for all plugins, since they share one document. */
  readonly storage: Pick<PluginStorageManager, 'scope'>;
  readonly installer: LocalPluginInstaller;
  readonly safetySupervisor: ExternalPluginSafetySupervisor;
  /**
   * Used only to stamp `changedAt`; the system clock is the default.
   */
  readonly clock?: Pick<Clock, 'now'>;
}

/**
 * Strict, so an unknown key makes the read fail as STATE_UNAVAILABLE instead of being ignored.
 */
const entrySchema = z.strictObject({
  enabled: z.boolean(),
  /** The version that `enabled` is about. Any other one is off. */
  installId: z.string().regex(uuidV4Pattern),
  version: z.string().min(1).max(64),
  changedAt: z.iso.datetime({ offset: true }),
});
type LocalPluginLifecycleEntry = z.infer<typeof entrySchema>;

const stateSchema = z.strictObject({ plugins: z.record(z.string().regex(dottedNamePattern), entrySchema) });
const emptyState = { plugins: {} };

/**
 * Both the install id and the version must match. An entry for install A at 1.2.0 is not bound to
 * install B at 1.2.0, so reinstalling the same version does not inherit the old choice. With
 * nothing installed, the id comparison already fails, before `installed.current` is read.
 */
const isBound = (entry: LocalPluginLifecycleEntry | undefined, installed: InstalledPluginSnapshot | null) =>
  entry !== undefined &&
  entry.installId === installed?.current.installId &&
  entry.version === installed.current.version;

/**
 * A missing row counts as inactive, and so does a failed host. Any other state, including one
 * between stopped and running, blocks changes to the installed version.
 */
const isActive = (row: ExternalPluginDiagnosticEntry | undefined) =>
  row !== undefined && row.hostState !== 'stopped' && row.hostState !== 'failed';

/**
 * Switches one installed plugin on and off. An installed version does nothing until the user switches it on, and is
 * changed only while it does not run. Signer and permissions are checked when a version is taken over and when it
 * starts: after an update of the application it may have to stay off, and can still be updated and removed.
 */
export class FirstPartyLocalLifecycle implements LocalPluginLifecycle {
  readonly #given: LocalPluginLifecycleGiven;
  readonly #clock: Pick<Clock, 'now'>;
  readonly #storage: PluginStorageScope;
  /**
   * Public methods enqueue themselves, private helpers do not: they run within the job of their
   * caller.
   */
  readonly #queue = new SerialQueue();
  /**
   * The result of the last start, stop or UI action, kept in memory only. It supplies the UI
   * contributions, which diagnostics rows are not used for, and it may be out of date, so
   * `#describe` checks it against the live row and the installed version.
   */
  #lastHostSnapshot: ExternalPluginHostSnapshot | undefined;

  constructor(given: LocalPluginLifecycleGiven) {
    const { pluginId, hostEntryPath, clock = systemClock } = given;
    const digests = [given.expectedSignerPublicKeySha256, given.expectedManifestContractSha256];
    // Set before the validation, since `#error` reads the plugin id from here.
    this.#given = given;
    this.#clock = clock;
    const isValid =
      dottedNamePattern.test(pluginId) &&
      signingKeyIdSchema.safeParse(given.expectedSignerKeyId).success &&
      digests.every((digest) => sha256Digest.safeParse(digest).success) &&
      isAbsolute(hostEntryPath);
    if (!isValid) throw this.#error('INVALID_CONFIGURATION', '第一方本地插件生命周期配置无效');
    this.#storage = given.storage.scope('host.first-party-local-lifecycle', 1);
  }

  /**
   * Unlike most operations, this accepts that nothing is installed and reports it with nulls.
   */
  snapshot(): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => this.#describe(await this.#readInstalled()));
  }

  /**
   * Takes over a version that is already on disk, without running the installer. The result is an
   * entry that is off, which `enable` needs in order to proceed.
   */
  adoptInstalled(): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => {
      const installed = await this.#requireInstalled();
      return this.#adopt(installed, await this.#readEntry());
    });
  }

  enable(): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => {
      const installed = await this.#requireInstalled();
      this.#assertPinned(installed);
      const entry = await this.#readEntry();
      if (!entry) throw this.#error('EXPLICIT_ENABLE_REQUIRED', '插件必须先经过受控本地安装');
      // Applies to whichever version the entry names; the binding is checked only afterwards.
      if (entry.enabled) throw this.#error('ALREADY_ENABLED', '插件已经启用');
      this.#assertBound(entry, installed);
      // Started before the choice is saved, so a plugin that cannot start stays off in storage. If
      // saving fails, the process is stopped again, so that it does not run without a saved
      // choice.
      await this.#start(installed, true);
      try {
        await this.#writeEntry(installed, true);
      } catch (error) {
        await this.#stop();
        throw error;
      }
      return this.#describe(installed);
    });
  }

  /**
   * Starts what the saved entry says is on, and writes nothing. By default, `isByHand` is false,
   * so the supervisor's circuit is not reset.
   */
  restoreEnabled({ isByHand = false } = {}): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => {
      const installed = await this.#requireInstalled();
      this.#assertPinned(installed);
      const entry = await this.#readEntry();
      if (!entry?.enabled) throw this.#error('EXPLICIT_ENABLE_REQUIRED', '插件未处于持久启用状态');
      this.#assertBound(entry, installed);
      await this.#start(installed, isByHand);
      return this.#describe(installed);
    });
  }

  /** Saves the choice before it ends the process, so that a crash in between does not bring the plugin back. */
  disable(): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => {
      // Signer and permissions are deliberately not required here: a version that no longer passes
      // those checks can still be switched off.
      const installed = await this.#requireInstalled();
      if (!(await this.#readEntry())) throw this.#error('EXPLICIT_ENABLE_REQUIRED', '插件没有受控生命周期状态');
      // Also binds the entry to the current version, even if it named another one before.
      await this.#writeEntry(installed, false);
      await this.#stop();
      return this.#describe(installed);
    });
  }

  /**
   * Ends the process but leaves the entry alone, so a plugin that was on can be started again by
   * `restoreEnabled`.
   */
  shutdownEnabled(): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => {
      await this.#stop();
      return this.#describe(await this.#readInstalled());
    });
  }

  rollback(): Promise<{ readonly rollback: PluginRollbackResult; readonly lifecycle: LocalPluginLifecycleSnapshot }> {
    return this.#queue.run(async () => {
      const installed = await this.#requireInstalled();
      const entry = await this.#readEntry();
      // A missing entry is refused with the same code as one that is on.
      if (!entry || entry.enabled) throw this.#error('PLUGIN_RUNNING', '回滚前必须先显式停用插件');
      this.#assertBound(entry, installed);
      await this.#assertInactive();
      const { previous, current } = installed;
      // Checked before the rollback, which cannot be refused afterwards.
      if (previous) this.#assertPinned({ pluginId: installed.pluginId, current: previous });
      // Also asked when there is no previous version; its null answer then becomes
      // ROLLBACK_UNAVAILABLE.
      const rollback = await this.#given.installer.rollbackToPrevious(this.#given.pluginId, current.installId);
      if (!rollback) throw this.#error('ROLLBACK_UNAVAILABLE', '没有可回滚的已验证上一版本');
      // `entry` still names the version that was just left. `#adopt` replaces it with one for the
      // restored version, which is off.
      return deepFreeze({ rollback, lifecycle: await this.#adopt(rollback.snapshot, entry) });
    });
  }

  uninstall(): Promise<{
    readonly uninstall: PluginUninstallResult;
    readonly lifecycle: LocalPluginLifecycleSnapshot;
  }> {
    return this.#queue.run(async () => {
      const installed = await this.#requireInstalled();
      const entry = await this.#readEntry();
      // An entry that is on for another version does not block the removal, because it has no
      // effect on the installed one.
      if (entry?.enabled && isBound(entry, installed)) throw this.#error('PLUGIN_RUNNING', '卸载前必须先显式停用插件');
      await this.#assertInactive();
      // Removed before the files, so a failure to save leaves the installation untouched.
      await this.#changeEntry(undefined);
      let uninstall: PluginUninstallResult | null;
      try {
        uninstall = await this.#given.installer.uninstallPlugin(this.#given.pluginId, installed.current.installId);
        if (!uninstall) throw this.#error('NOT_INSTALLED', '第一方插件安装在卸载前发生变化');
      } catch (error) {
        // The plugin is still supposed to be there, so it gets an entry again, switched off. A
        // failure to write it is swallowed, so that the caller sees why the uninstall failed.
        await this.#writeEntry(installed, false).catch(() => {});
        throw error;
      }
      this.#lastHostSnapshot = undefined;
      return deepFreeze({ uninstall, lifecycle: await this.#describe(null) });
    });
  }

  installFromLocalFile(
    path: string,
  ): Promise<{ readonly install: PluginInstallResult; readonly lifecycle: LocalPluginLifecycleSnapshot }> {
    return this.#queue.run(async () => {
      // Checked before any state is read. The suffix comparison is case-sensitive.
      if (!isAbsolute(path) || !path.endsWith('.vantrel-plugin')) {
        throw this.#error('INVALID_LOCAL_FILE', '只能从本地绝对路径安装.vantrel-plugin文件');
      }
      const entry = await this.#readEntry();
      // Stricter than `uninstall`: an entry that is on blocks the update even if it is bound to
      // another version.
      if (entry?.enabled) throw this.#error('PLUGIN_RUNNING', '更新前必须先显式停用插件');
      await this.#assertInactive();
      const { pluginId, installer } = this.#given;
      // The callback judges the package by its own manifest and signer. `#adopt` later repeats the
      // checks on the snapshot that the installer returns.
      const install = await installer.installArchiveForPlugin(path, pluginId, ({ manifest, signer }) => {
        if (manifest.id !== pluginId) throw this.#error('WRONG_PLUGIN', '本地包不是固定的第一方插件');
        this.#assertReviewed(manifest, signer, '本地包不是固定的第一方签名者');
      });
      // On a first installation `entry` is undefined, and this creates it.
      return deepFreeze({ install, lifecycle: await this.#adopt(install.snapshot, entry) });
    });
  }

  dispatchUiAction(contributionId: string, actionId: string): Promise<LocalPluginLifecycleSnapshot> {
    return this.#queue.run(async () => {
      const installed = await this.#requireInstalled();
      const entry = await this.#readEntry();
      if (!entry?.enabled) throw this.#error('EXPLICIT_ENABLE_REQUIRED', '插件未启用');
      this.#assertBound(entry, installed);
      const { safetySupervisor, pluginId } = this.#given;
      // The answer replaces the kept host snapshot, so contributions changed by the action appear
      // in the result.
      this.#lastHostSnapshot = await safetySupervisor.dispatchUiAction(pluginId, contributionId, actionId);
      return this.#describe(installed);
    });
  }

  #error(...[code, message, cause]: [LocalPluginLifecycleCode, string, unknown?]): LocalPluginLifecycleV1Error {
    return new LocalPluginLifecycleV1Error(code, this.#given.pluginId, message, cause);
  }

  #readInstalled(): Promise<InstalledPluginSnapshot | null> {
    return this.#given.installer.readInstalledPlugin(this.#given.pluginId);
  }

  async #requireInstalled(): Promise<InstalledPluginSnapshot> {
    const installed = await this.#readInstalled();
    if (installed) return installed;
    throw this.#error('NOT_INSTALLED', '第一方本地插件尚未安装');
  }

  /**
   * Takes only the two fields it needs, so that `rollback` can pass the previous version as
   * `current`.
   */
  #assertPinned({ pluginId, current }: Pick<InstalledPluginSnapshot, 'pluginId' | 'current'>): void {
    if (pluginId !== this.#given.pluginId || current.pluginId !== pluginId) {
      throw this.#error('WRONG_PLUGIN', '安装快照不是固定的第一方插件');
    }
    const signer = { keyId: current.signerKeyId, publicKeySha256: current.signerPublicKeySha256 };
    this.#assertReviewed(current.manifest, signer, '第一方插件签名者不匹配');
  }

  /**
   * `stranger` is the message for a wrong signer, which differs between a package and an installed
   * version. The signer is compared first, so a package that fails both checks is reported as
   * WRONG_SIGNER.
   */
  #assertReviewed(manifest: PluginManifest, { keyId, publicKeySha256 }: VerifiedPackage['signer'], stranger: string) {
    const { expectedSignerKeyId, expectedSignerPublicKeySha256, expectedManifestContractSha256 } = this.#given;
    if (keyId !== expectedSignerKeyId || publicKeySha256 !== expectedSignerPublicKeySha256) {
      throw this.#error('WRONG_SIGNER', stranger);
    }
    if (computeManifestSecurityProfile(manifest) !== expectedManifestContractSha256) {
      throw this.#error('MANIFEST_PROFILE_CHANGED', '插件权限或宿主合同发生变化，必须重新审核');
    }
  }

  #assertBound(entry: LocalPluginLifecycleEntry, installed: InstalledPluginSnapshot): void {
    if (!isBound(entry, installed)) throw this.#error('STATE_MISMATCH', '启用状态未绑定当前已验证版本');
  }

  async #diagnose(): Promise<ExternalPluginDiagnosticEntry | undefined> {
    const { plugins } = await this.#given.safetySupervisor.diagnostics();
    return plugins.find(({ pluginId }) => pluginId === this.#given.pluginId);
  }

  async #assertInactive(): Promise<void> {
    if (isActive(await this.#diagnose())) throw this.#error('PLUGIN_RUNNING', '插件宿主运行中，拒绝更改安装版本');
  }

  /** Takes over a version. It is off, even if another one was on. */
  async #adopt(
    installed: InstalledPluginSnapshot,
    entry: LocalPluginLifecycleEntry | undefined,
  ): Promise<LocalPluginLifecycleSnapshot> {
    // Only `adoptInstalled` can get here with an entry that is on; installing and rolling back
    // have refused it before.
    if (entry?.enabled && isBound(entry, installed)) throw this.#error('PLUGIN_RUNNING', '更新前必须先显式停用插件');
    await this.#assertInactive();
    this.#assertPinned(installed);
    // Registered before the entry is written, so if the supervisor refuses, the saved entry stays
    // as it was.
    this.#register(installed);
    await this.#writeEntry(installed, false);
    return this.#describe(installed);
  }

  /**
   * Callers must have made sure that the host is inactive, as `#adopt` and `#start` do just
   * before.
   */
  #register(installed: InstalledPluginSnapshot): void {
    const { processSpawner, hostEntryPath, timeoutMs } = this.#given;
    this.#given.safetySupervisor.replaceInactiveRegistration({ installed, processSpawner, hostEntryPath, timeoutMs });
  }

  /** `isByHand`: starts even a plugin that has failed too often. */
  async #start(installed: InstalledPluginSnapshot, isByHand: boolean): Promise<void> {
    const { safetySupervisor, pluginId } = this.#given;
    await this.#assertInactive();
    this.#register(installed);
    // Has to come before the start, which would otherwise meet the circuit as earlier failures
    // left it.
    if (isByHand) await safetySupervisor.resetCircuit(pluginId);
    this.#lastHostSnapshot = await safetySupervisor.start(pluginId);
  }

  async #stop(): Promise<void> {
    const { safetySupervisor, pluginId } = this.#given;
    // No row is treated as stopped, and then the supervisor is not called. A failed host is still
    // passed to `stop`, although `isActive` counts it as inactive.
    const { hostState = 'stopped' } = (await this.#diagnose()) ?? {};
    this.#lastHostSnapshot = hostState === 'stopped' ? undefined : await safetySupervisor.stop(pluginId);
  }

  async #readEntry(): Promise<LocalPluginLifecycleEntry | undefined> {
    return this.#withState(async () => {
      try {
        const { data } = await this.#storage.read(emptyState);
        return stateSchema.parse(data).plugins[this.#given.pluginId];
      } catch (error) {
        // A damaged document counts as empty. The next change replaces it.
        if (error instanceof PluginStorageError && error.code === 'CORRUPT_STORAGE') return undefined;
        throw error;
      }
    });
  }

  async #writeEntry({ current }: InstalledPluginSnapshot, enabled: boolean): Promise<void> {
    const now = new Date(this.#clock.now());
    // `toISOString` throws a RangeError for an invalid date; this check turns that case into a
    // coded error.
    if (Number.isNaN(now.getTime())) throw this.#error('STATE_UNAVAILABLE', '系统时间无效');
    const { installId, version }: InstalledPluginVersion = current;
    await this.#changeEntry({ enabled, installId, version, changedAt: now.toISOString() });
  }

  /**
   * Sets the entry of this plugin, or removes it if `entry` is undefined. The others are carried
   * over from the data being updated: with entries for a and b, removing a leaves only b.
   */
  async #changeEntry(entry: LocalPluginLifecycleEntry | undefined): Promise<void> {
    const change = (data: unknown) => {
      const { [this.#given.pluginId]: _, ...others } = stateSchema.parse(data).plugins;
      return { plugins: entry ? { ...others, [this.#given.pluginId]: entry } : others };
    };
    await this.#withState(() => this.#storage.update(emptyState, change, { replacesDamaged: true }));
  }

  /**
   * Gives each storage or schema failure the same code and keeps the original as its cause.
   */
  async #withState<Result>(operation: () => Promise<Result>): Promise<Result> {
    try {
      // The `await` is needed: without it, a rejection would pass by the `catch` below.
      return await operation();
    } catch (error) {
      throw this.#error('STATE_UNAVAILABLE', '第一方本地插件启用状态不可用', error);
    }
  }

  async #describe(installed: InstalledPluginSnapshot | null): Promise<LocalPluginLifecycleSnapshot> {
    // Read again rather than passed in, so the snapshot shows what was really saved and how the
    // host is doing now.
    const [entry, row] = await Promise.all([this.#readEntry(), this.#diagnose()]);
    const { current, previous } = installed ?? {};
    const adopted = isBound(entry, installed);
    const enabled = adopted && entry?.enabled === true;
    const host = this.#lastHostSnapshot;
    // Contributions are shown only from an active host whose last snapshot has the installed
    // version. If that snapshot says 1.2.0 and 1.3.0 is installed, the list is empty.
    const shows = isActive(row) && current !== undefined && host?.pluginVersion === current.version;
    return deepFreeze({
      schemaVersion: 1,
      pluginId: this.#given.pluginId,
      installed: installed !== null,
      installedVersion: current?.version ?? null,
      previousVersion: previous?.version ?? null,
      currentInstallId: current?.installId ?? null,
      adopted,
      enabled,
      enabledInstallId: enabled ? entry.installId : null,
      hostState: row?.hostState ?? 'stopped',
      hostErrorCode: row?.hostErrorCode ?? null,
      uiContributions: shows ? [...host.uiContributions] : [],
    });
  }
}
