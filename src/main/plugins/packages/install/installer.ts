/*
 * Installs, rolls back, uninstalls and reads signed plugin packages. An archive is read and
 * verified before the disk is touched; the change then runs inside `InstallRoot.whileChanging`,
 * which hands over what it has found, and `PluginFolder` does the writing. Rollback and uninstall
 * also need the install ID that the caller has seen, so a decision based on an outdated view
 * changes nothing. The outcome of an install or rollback is read back from the disk instead of
 * being assumed. Reads are shared only while a `lookOnce` runs.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { type Clock, systemClock } from '../../../../shared/clock.ts';
import { deepFreeze } from '../../../../shared/json.ts';
import { type PatientDisk, patientDisk } from '../../../base/disk.ts';
import { dottedNamePattern } from '../../base/dottedName.ts';
import {
  type InstalledPluginSnapshot,
  type InstalledPluginVersion,
  type PluginInstallResult,
  type PluginRollbackResult,
  type PluginUninstallResult,
  uuidV4Pattern,
} from '../../base/installedPlugin.ts';
import { type PluginPlatform, pluginPlatforms } from '../../base/manifest.ts';
import { compareSemver, isSemver } from '../../base/semver.ts';
import { PluginArchiveV1Error, readPluginArchive } from '../archive.ts';
import type { VerifiedPluginPackage } from '../packageFormat.ts';
import { verifyPluginPackage } from '../verifyPackage.ts';
import { describePackage, type PackageDescription } from './installedVersion.ts';
import { installerSchemaVersion, type PluginInstallState, PluginInstallV1Error } from './installFormat.ts';
import { InstallRoot, type InstallRootGiven } from './installRoot.ts';
import type { FoundPlugin, PluginFolder } from './pluginFolder.ts';

export interface PluginInstallerGiven extends Omit<InstallRootGiven, 'disk'> {
  readonly appVersion: string;
  readonly platform: PluginPlatform;
  readonly clock?: Pick<Clock, 'now'>;
  /**
   * Optional here, unlike in `InstallRootGiven`: the constructor fills in `patientDisk`.
   */
  readonly disk?: PatientDisk;
}

type OnVerified = (verified: VerifiedPluginPackage) => void;

const refusal = (...said: ConstructorParameters<typeof PluginInstallV1Error>) => new PluginInstallV1Error(...said);

/**
 * Installs packed plugins on the disk, each as a whole or not at all. It starts none of them. Operations wait for each
 * other, and throw while another process is at work there.
 */
export class PluginInstaller {
  readonly #given: PluginInstallerGiven;
  readonly #root: InstallRoot;
  /** What `readInstalledPlugin` has found, shared while any `lookOnce` runs. */
  readonly #seen = new Map<string, Promise<InstalledPluginSnapshot | null>>();
  /**
   * How many `lookOnce` calls are running, nested ones included. At zero nothing is kept in
   * `#seen`.
   */
  #readers = 0;

  constructor(given: PluginInstallerGiven) {
    const { rootDirectory, appVersion, platform, disk = patientDisk } = given;
    if (!isAbsolute(rootDirectory)) throw refusal('INVALID_INSTALL_ROOT', '插件安装根目录必须是绝对路径');
    // Both values go into the record of each install and are used again whenever it is verified,
    // so a bad one is refused at the start.
    if (!isSemver(appVersion) || !pluginPlatforms.includes(platform)) {
      throw refusal('INVALID_INSTALL_ROOT', '插件安装宿主版本或平台无效');
    }
    this.#given = given;
    this.#root = new InstallRoot({ ...given, disk });
  }

  installArchive(archivePath: string): Promise<PluginInstallResult> {
    return this.#install(archivePath);
  }

  /** `onVerified` may refuse a genuine package, before anything is written. */
  async installArchiveForPlugin(
    archivePath: string,
    expectedPluginId: string,
    onVerified?: OnVerified,
  ): Promise<PluginInstallResult> {
    assertPluginId(expectedPluginId);
    return this.#install(archivePath, expectedPluginId, onVerified);
  }

  /** Null when there is no version to go back to. Both versions stay on the disk. */
  async rollbackToPrevious(pluginId: string, expectedCurrentInstallId: string): Promise<PluginRollbackResult | null> {
    return this.#changeCurrent(pluginId, expectedCurrentInstallId, '回滚', async (old, oldState) => {
      // Also the case after a first install, and when the previous version is damaged and thus
      // missing from the snapshot.
      if (!old.previous) return null;
      const { installId, version } = old.previous;
      // Only the two IDs trade places. Generation 3 with 1.2.0 before 1.1.0 becomes generation 4
      // with 1.1.0 before 1.2.0, so a second rollback leads forward again. The generation rises
      // even when the version goes back.
      const state: PluginInstallState = {
        ...oldState,
        generation: oldState.generation + 1,
        currentInstallId: installId,
        previousInstallId: old.current.installId,
      };
      const write = (folder: PluginFolder) => folder.writeState(state, randomUUID());
      const { snapshot } = await this.#change(pluginId, installId, write, `插件${pluginId}回滚失败`);
      return { pluginId, fromVersion: old.current.version, version, snapshot };
    });
  }

  /** Null when the plugin is not installed. Data that it has stored elsewhere stays. */
  async uninstallPlugin(pluginId: string, expectedCurrentInstallId: string): Promise<PluginUninstallResult | null> {
    return this.#changeCurrent(pluginId, expectedCurrentInstallId, '卸载', async ({ current }) => {
      // The lock is already held here, as `remove` requires. A damaged plugin does not get this
      // far, since reading it has thrown; `discardDamaged` is the way to remove that one.
      await this.#root.remove(pluginId);
      return { pluginId, version: current.version, installId: current.installId };
    });
  }

  /** Removes a plugin if it is damaged. */
  async discardDamaged(pluginId: string): Promise<void> {
    assertPluginId(pluginId);
    // The change itself is empty. The work is done by `whileChanging`, which inspects the plugin
    // first and removes it if that fails.
    await this.#whileChanging(pluginId, async () => {}, { replacesDamaged: true });
  }

  /** Throws for a damaged plugin. Others can still be read. */
  async readInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null> {
    assertPluginId(pluginId);
    // The promise is kept, not its result, so reads that start together share one pass over the
    // files, and its failure too.
    const seen = this.#seen.get(pluginId) ?? this.#root.read(pluginId);
    if (this.#readers) this.#seen.set(pluginId, seen);
    return seen;
  }

  /**
   * Reading a plugin checks all of its files. Within the operation that happens once for each plugin, until something
   * changes.
   */
  async lookOnce<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#readers++;
    try {
      return await operation();
    } finally {
      // Runs after a failure as well; otherwise the count would stay above zero and old reads
      // would be served for good. Of several overlapping calls only the last one clears them.
      this.#readers--;
      if (!this.#readers) this.#seen.clear();
    }
  }

  /** Throws when the installed version is not the one that the caller has seen. */
  async #changeCurrent<Result>(
    pluginId: string,
    expectedInstallId: string,
    action: '回滚' | '卸载',
    change: (installed: InstalledPluginSnapshot, state: PluginInstallState) => Promise<Result>,
  ): Promise<Result | null> {
    assertPluginId(pluginId);
    // Checked before the lock is requested, so a malformed ID creates no folders.
    if (!uuidV4Pattern.test(expectedInstallId)) {
      throw refusal('INSTALLED_STATE_INVALID', `${action}目标的当前安装ID无效`);
    }
    return this.#whileChanging(pluginId, async ({ snapshot, state }) => {
      if (!snapshot || !state) return null;
      // Compared while the lock is held, so the version cannot change between this check and the
      // change.
      if (snapshot.current.installId !== expectedInstallId) {
        throw refusal('INSTALLED_STATE_INVALID', `插件当前版本已变化，拒绝${action}`);
      }
      return deepFreeze(await change(snapshot, state));
    });
  }

  async #install(archivePath: string, expectedId?: string, onVerified?: OnVerified): Promise<PluginInstallResult> {
    // Reading, verification and the caller's veto come before `#whileChanging`, so a refused
    // package leaves no folder and no lock behind.
    const { files, verified } = await this.#readPackage(archivePath, expectedId);
    onVerified?.(verified);
    const description = await describePackage(files, verified);
    const { pluginId } = description;
    const install = async ({ snapshot: old, state }: FoundPlugin): Promise<PluginInstallResult> => {
      // `old` is null for a first install and for a damaged plugin that was just removed; then no
      // version is compared, and an older one is accepted too.
      if (old && isInstalled(old.current, description)) return resultOf(old, 'unchanged', false);
      const { appVersion, platform, clock = systemClock } = this.#given;
      const record = {
        schemaVersion: installerSchemaVersion,
        installId: randomUUID(),
        ...description,
        installedAt: new Date(clock.now()).toISOString(),
        installedFor: { appVersion, platform },
      } as const;
      const add = (folder: PluginFolder) => folder.add(files, record, state);
      const complaint = `插件${pluginId}安装失败并已回滚`;
      const { snapshot, recovered } = await this.#change(pluginId, record.installId, add, complaint);
      return resultOf(snapshot, 'installed', recovered);
    };
    return this.#whileChanging(pluginId, install, { replacesDamaged: true });
  }

  /** Forgets what was read before, also when the change fails. */
  #whileChanging<Result>(...given: Parameters<typeof InstallRoot.prototype.whileChanging<Result>>): Promise<Result> {
    // Waits for the end of the change, since a failed one may have altered the disk too.
    return this.#root.whileChanging(...given).finally(() => this.#seen.clear());
  }

  async #readPackage(archivePath: string, expectedId: string | undefined) {
    try {
      const files = await readPluginArchive(archivePath);
      const { appVersion, platform, trustedKeys } = this.#given;
      const verified = await verifyPluginPackage(files, { appVersion, platform, trustedKeys });
      if (expectedId === undefined || verified.manifest.id === expectedId) return { files, verified };
      throw refusal('PACKAGE_REJECTED', `本地插件包身份不匹配：期望${expectedId}`);
    } catch (error) {
      // Errors that already carry a code pass unchanged, the mismatch from above among them. The
      // rest, such as a failed verification, becomes `PACKAGE_REJECTED` and keeps its cause.
      if (error instanceof PluginArchiveV1Error || error instanceof PluginInstallV1Error) throw error;
      throw refusal('PACKAGE_REJECTED', '插件包未通过真实性或兼容校验', { cause: error });
    }
  }

  /** Reads the result from the disk, since a step that has thrown may have done its work all the same. */
  async #change(
    pluginId: string,
    installId: string,
    change: (folder: PluginFolder) => Promise<void>,
    complaint: string,
  ): Promise<{ snapshot: InstalledPluginSnapshot; recovered: boolean }> {
    // Stays undefined when the change did not throw but no plugin was found after it; the errors
    // below then have no cause.
    let failure: unknown;
    const folder = this.#root.folderOf(pluginId);
    try {
      await change(folder);
      const { snapshot } = await folder.recover();
      if (snapshot) return { snapshot, recovered: false };
    } catch (error) {
      failure = error;
    }
    // A second look, after an error or an empty result. If this fails too, the state is unknown,
    // and the first failure is reported as the cause.
    const { snapshot } = await folder.recover().catch(() => {
      throw refusal('RECOVERY_FAILED', `插件${pluginId}安装失败且事务恢复失败`, { cause: failure });
    });
    // The install ID decides, not the error. If the new one is current, as when only the last
    // flush failed, the change counts as done. Otherwise the former state stands, and the caller
    // gets the complaint.
    if (snapshot?.current.installId === installId) return { snapshot, recovered: true };
    throw refusal('INSTALL_FAILED', complaint, { cause: failure });
  }
}

function assertPluginId(id: string): void {
  if (!dottedNamePattern.test(id)) throw refusal('INVALID_PLUGIN_ID', '插件ID无效');
}

/** Throws for an older version, and for another package that calls itself the same version. */
function isInstalled(
  current: InstalledPluginVersion,
  { pluginId, version, packageSha256 }: PackageDescription,
): boolean {
  // Positive for an update: 1.1.0 over 1.0.0 goes on to the install, while 1.0.0 over 1.2.0 is
  // refused.
  const order = compareSemver(version, current.version);
  if (order > 0) return false;
  if (order < 0) throw refusal('DOWNGRADE_BLOCKED', `禁止将插件${pluginId}从${current.version}降级到${version}`);
  // The versions are equal here, so only the digest can tell the same package from another one.
  if (packageSha256 === current.packageSha256) return true;
  throw refusal('VERSION_CONFLICT', `插件${pluginId}同一版本对应不同签名内容`);
}

const resultOf = (
  snapshot: InstalledPluginSnapshot,
  status: PluginInstallResult['status'],
  recovered: boolean,
): PluginInstallResult =>
  deepFreeze({
    status,
    pluginId: snapshot.pluginId,
    version: snapshot.current.version,
    previousVersion: snapshot.previous?.version ?? null,
    recovered,
    snapshot,
  });
