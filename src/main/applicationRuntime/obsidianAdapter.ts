/*
 * Puts a two-file plugin into a vault's .obsidian/plugins folder and keeps two records in its own
 * directory: which vault was chosen, and an installation ID. Installing checks the package and the
 * target, writes the records and then swaps the plugin folder in, while uninstalling works in the
 * reverse order and drops the vault record last. That order matters, because the vault record is
 * the only way back to a plugin folder after an interruption. Probing turns any failed check into
 * a broken state, whereas the other actions throw.
 */
import { readdirSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { z } from 'zod';
import { statusOf } from '../base/realFile.ts';
import { mendSwap, swapFolder } from '../base/swapFolder.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { BundledApplication, type BundledApplicationGiven } from './bundledApplication.ts';
import { IntegrationFiles, newInstallationId, parseJsonAs, stagingNames } from './integrationFiles.ts';
import {
  brokenIntegration,
  type FoundIntegration,
  notInstalled,
  PackageAdapter,
  type PackageAdapterGiven,
} from './packageAdapter.ts';

const pluginId = 'vantrel-pal-linking';
/**
 * Must stay in alphabetical order, since #readPlugin compares it with a sorted folder listing. The
 * buffers in contents follow the same order, so an index means the same file everywhere.
 */
const obsidianPluginFiles = ['main.js', 'manifest.json'] as const;
const pluginFileLimit = 256 * 1024;
const selectionLimit = 8 * 1024;
const oldestMajorVersion = 1;

/**
 * Unknown keys are ignored here, so the manifest may carry further fields. The vault record below
 * is strict and rejects them.
 */
export const obsidianManifest = z.object({
  id: z.literal(pluginId),
  version: z.string(),
  isDesktopOnly: z.literal(true),
});
const ObsidianVaultSelection = z.strictObject({
  schemaVersion: z.literal(1),
  vault: z.string().refine((path) => isAbsolute(path)),
});

interface ObsidianAdapterGiven extends BundledApplicationGiven, PackageAdapterGiven {
  outboxDirectory: string;
  integrationDirectory?: string;
  /** Asks the user for a folder. Null when the user cancels. */
  selectVault: () => Promise<string | null>;
}

/** Installs the plugin in the vault that the user picks, and remembers the vault. The user enables it in Obsidian. */
export class ObsidianAdapter extends PackageAdapter<ObsidianAdapterGiven> {
  readonly runtimeId = 'obsidian';
  readonly expectedExtensionVersion = '0.1.0';
  readonly #selection: string;
  readonly #installationId: string;
  readonly #application: BundledApplication;
  readonly #files: IntegrationFiles;

  /**
   * The base constructor throws if the resource or either folder is not an absolute path. It also
   * sets this.disk, so it has to run before IntegrationFiles is created.
   */
  constructor(given: ObsidianAdapterGiven) {
    const { homeDirectory, outboxDirectory } = given;
    const { integrationDirectory = join(homeDirectory, '.vantrel-pal/obsidian-integration-v1') } = given;
    super(given, 'Obsidian', 'plugin', [integrationDirectory, outboxDirectory]);
    this.#selection = join(integrationDirectory, 'vault-selection.json');
    this.#installationId = join(integrationDirectory, 'installation-id');
    this.#application = new BundledApplication('Obsidian', isCompatible, given);
    this.#files = new IntegrationFiles('obsidian', { own: [integrationDirectory, outboxDirectory], disk: this.disk });
  }

  /**
   * Probe, self-test and uninstall run whether or not Obsidian is present. Open returns null, and
   * the other actions finish with a fresh probe.
   */
  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    if (action === 'probe') return this.#probe();
    if (action === 'self-test') return this.#selfTest();
    if (action === 'uninstall') this.#uninstall();
    else {
      if (action === 'open') {
        await this.#application.open();
        return null;
      }
      // Throws for a missing or unsupported Obsidian before the user is asked for a folder.
      this.#application.require();
      // Install always asks for a vault, even if one is recorded. Update goes to the recorded
      // vault and fails when there is none.
      await this.#install(action === 'install' ? await this.#selectVault() : this.#requireSelectedVault());
    }
    return this.#probe();
  }

  // ----------------------------------------------------------------------------- the vault

  async #selectVault(): Promise<string> {
    const chosen = await this.given.selectVault();
    if (!chosen) throw new AdapterError('Obsidian vault selection was cancelled');
    const vault = resolve(chosen);
    assertObsidianVault(vault);
    return vault;
  }

  /**
   * Null means that there is no record. A record that does not parse throws instead, which #look
   * reports as broken and which stops an uninstall.
   */
  #readSelectedVault(): string | null {
    const text = this.#files.readOptionalBoundedText(this.#selection, selectionLimit);
    if (text === null) return null;
    return resolve(parseJsonAs(text, ObsidianVaultSelection, 'Obsidian vault selection is invalid').vault);
  }

  #requireSelectedVault(): string {
    const vault = this.#readSelectedVault();
    if (vault === null) throw new AdapterError('No Obsidian vault has been selected');
    assertObsidianVault(vault);
    return vault;
  }

  // ---------------------------------------------------------------------------- the plugin

  /** Reads a plugin folder. Throws unless it contains exactly our files. */
  #readPlugin(folder: string): { version: string; contents: Buffer[] } {
    assertPluginIsFolder(folder);
    // A third file gives 'data.json/main.js/manifest.json' and fails, as does a missing one. The
    // slash cannot occur in a file name, so joined names stay unambiguous.
    if (readdirSync(folder).sort().join('/') !== obsidianPluginFiles.join('/')) {
      throw new AdapterError('Obsidian plugin inventory differs');
    }
    const contents = obsidianPluginFiles.map((name) =>
      this.#files.readBoundedFile(join(folder, name), pluginFileLimit),
    );
    const manifest = contents[obsidianPluginFiles.indexOf('manifest.json')]!.toString('utf8');
    return {
      version: parseJsonAs(manifest, obsidianManifest, 'Obsidian plugin manifest is invalid').version,
      contents,
    };
  }

  /**
   * Deliberately looser than #readPlugin: only the manifest's ID counts, so an outdated plugin or
   * one with extra files can still be replaced or removed. A manifest that cannot be parsed throws
   * rather than giving false, and the folder is left alone.
   */
  #isOurs(folder: string): boolean {
    assertPluginIsFolder(folder);
    const manifest = this.#files.readBoundedText(join(folder, 'manifest.json'), pluginFileLimit);
    return parseJsonAs(manifest, z.object({ id: z.string() }), 'Obsidian plugin manifest is invalid').id === pluginId;
  }

  #probe(): ApplicationDiscovery {
    // Later spreads win, so the defaults hold only where neither the application nor the plugin
    // says otherwise.
    return { ...emptyApplicationDiscovery, ...this.#application.describe('Desktop'), ...this.#look() };
  }

  #look(): FoundIntegration {
    try {
      const vault = this.#readSelectedVault();
      if (vault === null && !this.#files.pathExists(this.#installationId)) {
        return notInstalled;
      }
      // Exactly one of the two records is usable at this point, or neither, which is a damaged
      // installation and not an absent one.
      if (vault === null || !this.#files.readInstallationId(this.#installationId)) {
        throw new AdapterError('Obsidian integration state is incomplete');
      }
      assertObsidianVault(vault);
      const { version } = this.#readPlugin(pluginIn(vault));
      // An old plugin that is otherwise intact is broken too, but its version is reported. When a
      // check throws, the version is null.
      const isCurrent = version === this.expectedExtensionVersion;
      return { integration: isCurrent ? 'installed' : 'broken', installedExtensionVersion: version };
    } catch {
      return brokenIntegration;
    }
  }

  async #install(vault: string): Promise<void> {
    // Reads the package into memory before anything is changed, so a faulty resource stops the
    // installation early. The build below writes these same buffers.
    const { contents } = this.#readPlugin(this.resource);
    this.#files.prepareOwnFolders();
    const target = pluginIn(vault);
    this.#files.prepareApplicationDirectory(join(target, '..'));
    // Runs before the records are written, so a refusal does not leave a record that points to
    // somebody else's folder.
    if (this.#files.pathExists(target) && !this.#isOurs(target)) {
      throw new AdapterError('Obsidian plugin namespace is occupied', { code: 'NAME_TAKEN' });
    }
    // Keeps a readable ID across updates and repeated installations, and makes a new one
    // otherwise.
    const id = this.#files.readInstallationId(this.#installationId) ?? newInstallationId();
    const build = (next: string) => {
      this.disk.createFolder(next);
      for (const [index, name] of obsidianPluginFiles.entries()) {
        this.#files.writeIntegrationFileAtomic(join(next, name), contents[index]!);
      }
      // Reads the new folder back under the same checks as the package, so an incomplete build
      // throws inside the swap.
      this.#readPlugin(next);
    };
    await this.#files.changeTogether([this.#selection, this.#installationId], () => {
      // Records the vault first, so that an interrupted installation can be found and removed.
      const selection = JSON.stringify({ schemaVersion: 1, vault });
      this.#files.writeIntegrationFileAtomic(this.#selection, `${selection}\n`);
      this.#files.writeIntegrationFileAtomic(this.#installationId, `${id}\n`);
      return swapFolder(target, build, { names: besidePlugin, disk: this.disk });
    });
  }

  /** Removes the record of the vault last, so that an interrupted removal can be repeated. */
  #uninstall(): void {
    // Does not require the vault to exist, since one that was moved away must not block the
    // removal. With no record, only the files in the adapter's own directory are cleared.
    const vault = this.#readSelectedVault();
    if (vault !== null) {
      const target = pluginIn(vault);
      // Deals with the remains of an interrupted swap before the target is examined. It needs the
      // same staging names as #install to recognize them.
      mendSwap(target, { names: besidePlugin, disk: this.disk });
      if (this.#files.pathExists(target)) {
        if (!this.#isOurs(target))
          throw new AdapterError('Obsidian plugin namespace is not owned by Vantrel Pal', { code: 'NAME_TAKEN' });
        // Renamed first, since half a plugin would not be recognized as ours.
        const aside = join(target, '..', besidePlugin(pluginId, crypto.randomUUID()).next);
        this.disk.rename(target, aside);
        this.disk.removeFolder(aside);
      }
    }
    this.#files.removeIntegrationFile(this.#installationId);
    this.#files.removeIntegrationFile(this.#selection);
  }

  /**
   * Stricter than a probe: it compares the bytes of both files with the package, so an edited
   * main.js fails even though the version still matches. Obsidian itself need not be present.
   */
  #selfTest(): ApplicationDiscovery {
    const installed = this.#readPlugin(pluginIn(this.#requireSelectedVault()));
    const { contents } = this.#readPlugin(this.resource);
    if (!contents.every((content, index) => installed.contents[index]?.equals(content))) {
      throw new AdapterError('Installed Obsidian plugin differs');
    }
    if (!this.#files.readInstallationId(this.#installationId))
      throw new AdapterError('Obsidian installation ID is invalid');
    this.#files.prepareOwnFolders();
    const found = this.#probe();
    // Catches what equal bytes cannot show, such as a package whose own version is not the
    // expected one.
    if (found.integration !== 'installed') throw new AdapterError('Obsidian plugin is not current');
    return found;
  }
}

const pluginIn = (vault: string) => join(vault, '.obsidian/plugins', pluginId);
const besidePlugin = stagingNames(`.${pluginId}`);

/**
 * False for a missing path and for a link, even one that leads to a folder.
 */
const isRealFolder = (path: string) => statusOf(path)?.isDirectory() === true;

/**
 * Takes the leading digits only if a dot or the end follows: '1.8.10' gives 1 and passes, '0.16.3'
 * gives 0 and fails. Text such as 'v1.2' does not match, counts as 0 and fails as well.
 */
const isCompatible = (version: string) => Number(/^\d+(?=\.|$)/.exec(version)?.[0] ?? 0) >= oldestMajorVersion;

/**
 * Used both for a new choice and for the recorded vault, which may have been moved or changed
 * since it was recorded.
 */
function assertObsidianVault(vault: string): void {
  if (!isAbsolute(vault)) throw new AdapterError('Obsidian vault path must be absolute');
  if (!isRealFolder(vault) || !isRealFolder(join(vault, '.obsidian'))) {
    throw new AdapterError('Obsidian vault must contain a real .obsidian directory');
  }
}

/**
 * Keeps a link at the plugin's place from being followed into another folder, both when reading
 * and when deciding whose plugin it is.
 */
function assertPluginIsFolder(path: string): void {
  if (!isRealFolder(path)) throw new AdapterError('Obsidian plugin must be a real directory');
}
