/*
 * Drives an integration whose plugin is a plain folder of files inside the application's own
 * directory, with an installation ID kept separately in the integration directory. Each call to
 * invoke starts from a fresh look at the disk, acts on it, and for actions that change something
 * looks again to report the result. No state is cached between calls, so the plugin folder and the
 * ID file together are the whole truth about what is installed.
 */
import { cpSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import type { OutsideTools } from '../base/outsideTools.ts';
import { swapFolder } from '../base/swapFolder.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { readBundleShortVersion } from './bundledApplication.ts';
import { IntegrationFiles, newInstallationId, stagingNames } from './integrationFiles.ts';
import { brokenIntegration, type FoundIntegration, notInstalled, PackageAdapter } from './packageAdapter.ts';

/** For tests: links an application that is made up, as the real ones are linked. Its plugins are folders. */
export class NotebookAdapter extends PackageAdapter {
  readonly runtimeId: ApplicationRuntimeId;
  readonly expectedExtensionVersion = '0.1.0';
  readonly #appPath: string;
  readonly #plugin: string;
  readonly #installationId: string;
  readonly #disk: Disk;
  readonly #files: IntegrationFiles;
  readonly #tools: Pick<OutsideTools, 'launch'>;

  constructor(given: {
    runtimeId?: ApplicationRuntimeId;
    appPath: string;
    resource: string;
    integrationDirectory: string;
    tools: Pick<OutsideTools, 'launch'>;
    disk?: Disk;
  }) {
    const { runtimeId = 'obsidian', appPath, resource, integrationDirectory, tools, disk = systemDisk } = given;
    super('Notebook', 'plugin', resource, [integrationDirectory]);
    this.runtimeId = runtimeId;
    this.#appPath = appPath;
    this.#plugin = join(appPath, 'plugins/vantrel-pal');
    this.#installationId = join(integrationDirectory, 'installation-id');
    this.#tools = tools;
    this.#disk = disk;
    this.#files = new IntegrationFiles('obsidian', { own: [integrationDirectory], disk });
  }

  /**
   * Probe and uninstall work without the application, while open, self-test and the installing
   * actions need it. Open returns null because it changes nothing that could be reported. Anything
   * not named here, such as update, ends in #install.
   */
  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    const found = this.#probe();
    if (action === 'probe') return found;
    if (action === 'uninstall') this.#uninstall();
    else if (found.availability === 'not_found') throw new Error('Notebook is unavailable');
    else if (action === 'open') {
      await this.#tools.launch(join(this.#appPath, 'notebook'), []);
      return null;
    } else if (action === 'self-test') this.#selfTest(found);
    else await this.#install();
    // Looks again instead of returning the earlier discovery, which describes the state before the
    // action.
    return this.#probe();
  }

  #probe(): ApplicationDiscovery {
    const version = readBundleShortVersion(this.#appPath);
    // Without a version this is a falsy value, and spreading it adds nothing, so the defaults of
    // emptyApplicationDiscovery stay in place.
    const found =
      version && ({ availability: 'detected', detectedVersion: version, detectedProduct: 'Notebook' } as const);
    return { ...emptyApplicationDiscovery, ...found, ...this.#look() };
  }

  #look(): FoundIntegration {
    try {
      const hasPlugin = this.#files.pathExists(this.#plugin);
      // Only when both traces are absent does this count as not installed. With just one of them,
      // as after an interrupted removal, the reads below decide, and a failure there gives broken.
      if (!hasPlugin && !this.#files.pathExists(this.#installationId)) {
        return notInstalled;
      }
      const version = this.#files.readBoundedText(join(this.#plugin, 'version'), 80);
      // Both halves must fit: a version file reading 0.0.9 next to a good ID is broken, and so is
      // 0.1.0 without an ID. The version found is reported either way.
      const isWhole = version === this.expectedExtensionVersion && this.#files.readInstallationId(this.#installationId);
      return { integration: isWhole ? 'installed' : 'broken', installedExtensionVersion: version };
    } catch {
      return brokenIntegration;
    }
  }

  async #install(): Promise<void> {
    // An ID that can already be read is kept, so reinstalling does not change the identity of the
    // installation.
    const id = this.#files.readInstallationId(this.#installationId) ?? newInstallationId();
    this.#files.prepareApplicationDirectory(join(this.#appPath, 'plugins'));
    await swapFolder(
      this.#plugin,
      (next) => {
        this.#disk.createFolder(next);
        // Copies entry by entry into the new folder. The resource may hold plain files only, since
        // cpSync throws on a folder unless recursive is set.
        for (const name of readdirSync(this.resource)) cpSync(join(this.resource, name), join(next, name));
      },
      {
        names: stagingNames('.vantrel-pal'),
        disk: this.#disk,
        settle: () =>
          this.#files.changeTogether([this.#installationId], () =>
            this.#files.writeIntegrationFileAtomic(this.#installationId, `${id}\n`),
          ),
      },
    );
  }

  #uninstall(): void {
    // The ID goes last, so a removal that stops halfway still leaves a trace that #look reports as
    // broken.
    if (this.#files.pathExists(this.#plugin)) this.#disk.removeFolder(this.#plugin);
    this.#files.removeIntegrationFile(this.#installationId);
  }

  #selfTest({ integration }: ApplicationDiscovery): void {
    // Judges the discovery that invoke made before the action, so it reads nothing itself.
    if (integration !== 'installed') throw new Error('Notebook plugin is not current');
  }
}
