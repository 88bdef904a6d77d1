/*
 * Puts an extension into Blender through Blender's own commands, removes it again and reports what
 * is there. Every action but 'open' ends with a fresh look at the disk, so the answer rests on
 * files and not on what a command claimed. The state lies in one integration folder: an
 * installation id, a marker that names the repository folder, and the repository itself.
 * Installing writes marker and id before it calls Blender and keeps a zip of the previous
 * extension to go back to. Uninstalling runs the other way and needs Blender only while the marker
 * exists.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../shared/json.ts';
import type { OutsideTools } from '../base/outsideTools.ts';
import type { Environment } from '../base/userEnvironment.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { BlenderCommands, blenderRepositoryId } from './blender/commands.ts';
import {
  assertSameBlenderExtension,
  type BlenderExtension,
  blenderExtensionId,
  packBlenderExtension,
  readBlenderExtensionArchive,
  readInstalledBlenderExtension,
} from './blender/extensionPackage.ts';
import { BundledApplication, type BundledApplicationGiven } from './bundledApplication.ts';
import { applicationOutbox } from './eventWriter.ts';
import { IntegrationFiles, newInstallationId } from './integrationFiles.ts';
import {
  brokenIntegration,
  type FoundIntegration,
  notInstalled,
  PackageAdapter,
  type PackageAdapterGiven,
} from './packageAdapter.ts';

const blenderExtensionVersion = '0.1.0';
const markerLimit = 4096;
/**
 * Only the start of the name: each installation adds a random UUID and `.zip`. The cleanup finds
 * backups by this prefix alone, so a changed prefix leaves older ones behind.
 */
const backupName = '.update-backup-';

export interface BlenderAdapterGiven extends BundledApplicationGiven, PackageAdapterGiven {
  integrationDirectory?: string;
  outboxDirectory?: string;
  /** Passed to every Blender that we start. */
  environment?: Environment;
  tools: Pick<OutsideTools, 'run' | 'launch'>;
}

/**
 * Links Blender. We let Blender install the extension, into a repository that only we use, and check the files in that
 * repository afterwards, since Blender reports success also for an installation that has failed.
 */
export class BlenderAdapter extends PackageAdapter<BlenderAdapterGiven> {
  readonly runtimeId = 'blender';
  readonly expectedExtensionVersion = blenderExtensionVersion;
  readonly #application: BundledApplication;
  readonly #files: IntegrationFiles;
  readonly #own: string;
  readonly #outbox: string;
  readonly #installationId: string;
  readonly #marker: string;
  readonly #repository: string;
  readonly #extension: string;

  constructor(given: BlenderAdapterGiven) {
    const { homeDirectory } = given;
    const {
      integrationDirectory = join(homeDirectory, '.vantrel-pal/blender-integration-v1'),
      outboxDirectory = applicationOutbox(homeDirectory),
    } = given;
    super(given, 'Blender', 'extension', [integrationDirectory, outboxDirectory]);
    this.#application = new BundledApplication('Blender', isCompatible, given);
    this.#own = integrationDirectory;
    this.#outbox = outboxDirectory;
    this.#installationId = join(integrationDirectory, 'installation-id');
    this.#marker = join(integrationDirectory, 'repository.json');
    this.#repository = join(integrationDirectory, 'repository');
    this.#extension = join(this.#repository, blenderExtensionId);
    // `disk` comes from the base class, so this has to follow `super()`.
    this.#files = new IntegrationFiles('blender', { own: [integrationDirectory, outboxDirectory], disk: this.disk });
  }

  /**
   * 'probe' skips straight to the look at the end, and 'open' returns null without one. An action
   * with no branch of its own is treated as an installation, so a new action needs a branch here.
   */
  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    if (action === 'uninstall') await this.#uninstall();
    else if (action === 'self-test') await this.#selfTest();
    else if (action !== 'probe') {
      if (action === 'open') {
        await this.#application.open({ environment: this.given.environment ?? {} });
        return null;
      }
      // The path of Blender is asked for before `#install` writes anything, so a failure to get it
      // leaves the disk as it was.
      await this.#install(new BlenderCommands(this.#application.require().executablePath, this.given));
    }
    return this.#probe();
  }

  #probe(): ApplicationDiscovery {
    // Later spreads win: what was found on disk replaces the empty defaults and anything of the
    // same name in the description.
    return { ...emptyApplicationDiscovery, ...this.#application.describe(), ...this.#look() };
  }

  /**
   * Turns whatever fails inside into 'broken', so a probe still gives an answer for damaged files.
   */
  #look(): FoundIntegration {
    try {
      // One leftover is enough to go on. If only the id remains, say, the missing marker makes
      // `#assertState` throw and the result is 'broken', not 'not installed'.
      if (![this.#installationId, this.#marker, this.#extension].some((path) => this.#files.pathExists(path))) {
        return notInstalled;
      }
      this.#assertState();
      const { version } = readInstalledBlenderExtension(this.#extension, this.#files);
      // Another version, such as 0.0.9, counts as broken, but its number is still reported.
      const isCurrent = version === blenderExtensionVersion;
      return { integration: isCurrent ? 'installed' : 'broken', installedExtensionVersion: version };
    } catch {
      return brokenIntegration;
    }
  }

  #assertState(): void {
    if (!this.#files.readInstallationId(this.#installationId))
      throw new AdapterError('Blender installation ID is invalid');
    if (!this.#hasMarker()) throw new AdapterError('Blender repository marker is missing');
  }

  /** Throws for a marker that names another repository. */
  #hasMarker(): boolean {
    const text = this.#files.readOptionalBoundedText(this.#marker, markerLimit);
    if (text !== null && !isMarkerOf(this.#repository, text))
      throw new AdapterError('Blender repository marker is invalid');
    return text !== null;
  }

  /** Compares what Blender has unpacked with the extension of this build. */
  #assertInstalledBytes(bundled: BlenderExtension): void {
    const installed = readInstalledBlenderExtension(this.#extension, this.#files);
    // Both sides are held against the constant. An archive whose version was raised without
    // raising `blenderExtensionVersion` therefore fails here too, even if Blender unpacked it
    // correctly.
    if ([installed, bundled].some(({ version }) => version !== blenderExtensionVersion)) {
      throw new AdapterError('Blender extension version differs');
    }
    assertSameBlenderExtension(installed, bundled);
  }

  async #install(blender: BlenderCommands): Promise<void> {
    const files = this.#files;
    // Reads the archive before any folder is made, so an unreadable one ends the installation
    // without a trace.
    const bundled = await readBlenderExtensionArchive(this.resource);
    files.prepareOwnFolders();
    files.preparePrivateDirectory(this.#repository);
    // An update keeps the existing id. A new one is made only where none is found.
    const id = files.readInstallationId(this.#installationId) ?? newInstallationId();
    // Only the throw matters here: a missing marker is fine, but one for another repository must
    // not be overwritten.
    this.#hasMarker();
    const previous = files.pathExists(this.#extension)
      ? readInstalledBlenderExtension(this.#extension, files)
      : undefined;
    const backup = join(this.#own, `${backupName}${randomUUID()}.zip`);
    try {
      // The backup must be on disk before `#installWith` lets Blender remove the extension it was
      // made from.
      if (previous) files.writeIntegrationFileAtomic(backup, await packBlenderExtension(previous));
      await files.changeTogether([this.#installationId, this.#marker], async () => {
        // Writes the marker before it adds the repository, so that an interrupted installation can be removed.
        files.writeIntegrationFileAtomic(this.#marker, markerOf(this.#repository));
        files.writeIntegrationFileAtomic(this.#installationId, `${id}\n`);
        await this.#installWith(blender, bundled, previous && { extension: previous, backup });
      });
    } finally {
      // Runs after success and failure alike. By then `#restore` has finished with the backup,
      // which does not outlive this call.
      this.#removeBackups();
    }
  }

  async #installWith(
    blender: BlenderCommands,
    bundled: BlenderExtension,
    previous: { extension: BlenderExtension; backup: string } | undefined,
  ): Promise<void> {
    // A Blender that was open during the last installation drops the repository when it saves its settings.
    const isNew = !(await blender.hasRepository());
    // Becomes true only once Blender has removed the old extension. If `remove()` itself fails,
    // nothing is restored and its error is thrown alone.
    let isRemoved = false;
    try {
      if (isNew) await blender.addRepository(this.#repository);
      if (previous) {
        await blender.remove();
        isRemoved = true;
      }
      await blender.install(this.resource);
      this.#assertInstalledBytes(bundled);
    } catch (error) {
      // Collects the failure of the rollback next to the first one, so that neither hides the
      // other.
      const failures = [error];
      if (previous && isRemoved) {
        await this.#restore(blender, previous).catch((failure) => failures.push(failure));
      }
      // Undoes only what this call added. A repository that Blender knew before stays registered.
      // A failure to remove it is swallowed, so the error of the installation still comes through.
      if (isNew) {
        await blender.removeRepository().catch(() => {});
        // An extension that was there before stays, whether Blender knew of it or not.
        if (!previous) this.disk.removeFolder(this.#repository);
      }
      // Two entries mean that the installation and the restoring both failed, so the previous
      // extension may be gone. With one entry the original error is thrown unchanged.
      if (failures.length > 1) {
        throw new AggregateError(failures, 'Blender extension update and rollback both failed');
      }
      throw error;
    }
  }

  /**
   * Clears whatever the failed installation left in the folder, installs the backup and compares
   * the result with the extension read before the update. A difference throws and counts as a
   * failed rollback.
   */
  async #restore(blender: BlenderCommands, previous: { extension: BlenderExtension; backup: string }): Promise<void> {
    if (this.#files.pathExists(this.#extension)) await blender.remove();
    await blender.install(previous.backup);
    assertSameBlenderExtension(readInstalledBlenderExtension(this.#extension, this.#files), previous.extension);
  }

  /** Also removes those of an interrupted update. */
  #removeBackups(): void {
    // An uninstallation may come before the folder was ever made, and listing a missing folder
    // throws.
    if (!this.#files.pathExists(this.#own)) return;
    for (const name of readdirSync(this.#own)) {
      if (name.startsWith(backupName)) this.#files.removeIntegrationFile(join(this.#own, name));
    }
  }

  /** Removes the marker last, so that an interrupted removal can be repeated. */
  async #uninstall(): Promise<void> {
    // Without a marker Blender is not called at all and only the files below are deleted. With
    // one, a missing Blender stops the removal before any file is touched.
    if (this.#hasMarker()) {
      const product = this.#application.find();
      if (!product)
        throw new AdapterError('Blender is unavailable; repository removal was not attempted', {
          code: 'SOFTWARE_NOT_FOUND',
        });
      const blender = new BlenderCommands(product.executablePath, this.given);
      // Blender refuses to remove a damaged extension. That goes with the repository.
      if (this.#files.pathExists(this.#extension)) await blender.remove().catch(() => {});
      try {
        await blender.removeRepository();
      } catch (error) {
        // The failure counts only if Blender still lists the repository. When an earlier,
        // interrupted attempt has already dropped it, the removal goes on.
        if (await blender.hasRepository()) throw error;
      }
    }
    this.disk.removeFolder(this.#repository);
    this.#removeBackups();
    this.#files.removeIntegrationFile(this.#installationId);
    this.#files.removeIntegrationFile(this.#marker);
  }

  /**
   * Stops at the first check that throws. It also prepares the outbox folder, so it is not purely
   * a reading step.
   */
  async #selfTest(): Promise<void> {
    this.#assertInstalledBytes(await readBlenderExtensionArchive(this.resource));
    this.#files.preparePrivateDirectory(this.#outbox);
    this.#assertState();
  }
}

/**
 * Holds the full path of the repository, so a marker no longer fits after the integration folder
 * has moved.
 */
const markerOf = (directory: string) =>
  `${JSON.stringify({ schemaVersion: 1, repositoryId: blenderRepositoryId, directory })}\n`;

function isMarkerOf(directory: string, text: string): boolean {
  // Strict: an additional key makes the marker invalid, and the directory must match character for
  // character.
  const marker = z.strictObject({
    schemaVersion: z.literal(1),
    repositoryId: z.literal(blenderRepositoryId),
    directory: z.literal(directory),
  });
  return marker.safeParse(parseJson(text)).success;
}

/**
 * Accepts 4.5 and later: '4.5.1' and '5.0.0' pass, '4.4.3' does not. A missing or unreadable part
 * becomes NaN, for which every comparison is false, so '5' alone is refused as well.
 */
function isCompatible(version: string): boolean {
  const [major = Number.NaN, minor = Number.NaN] = version.split('.').map((part) => Number.parseInt(part, 10));
  return major > 4 ? minor >= 0 : major === 4 && minor >= 5;
}
