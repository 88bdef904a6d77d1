import { existsSync, realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { asRecord } from '../../shared/json.ts';
import { systemDisk } from '../base/disk.ts';
import { agentRuntimeError, type PluginProbe, pluginProbe } from './adapter.ts';
import { codexHookCommand, codexHookLauncherScript, codexLauncherMarks, LauncherFile } from './codexLauncher.ts';
import type { ScriptRunner } from './hookCommand.ts';
import { type HookPluginDefinition, writeHookPluginMarketplace } from './hookMarketplace.ts';
import { integrations } from './integrations.ts';

const name = 'vantrel-pal';
const plugin = `${name}@${name}`;

const codexDefinition: HookPluginDefinition = {
  runtime: 'codex',
  provider: 'openai',
  surface: null,
  integration: integrations.codex,
  displayName: 'Codex',
  marketplaceMetadataDirectory: '.claude-plugin',
  pluginMetadataDirectory: '.codex-plugin',
};

/** A marketplace that the user has configured to be used instead of ours. */
export interface CodexMarketplaceSource {
  source: string;
  ref: string | null;
}

export interface CodexPluginGiven {
  /** Folder of the marketplace that we write and register in Codex. */
  ownMarketplace: string;
  userMarketplace?: CodexMarketplaceSource | undefined;
  launcherPath: string;
  platform: NodeJS.Platform;
  runner: ScriptRunner;
  /** Returns the source text of the bundled hook program. */
  readProgram: () => string;
}

/** Runs one `codex` command and returns its output. */
export type RunCodex = (...words: string[]) => Promise<string>;

/** A repository, not a folder of this machine. */
const isRemote = (source: string) => !/^([/\\.]|file:|[a-z]:[/\\])/i.test(source);

/** Reduces the different addresses of a GitHub repository to "owner/name". */
export const normalizeGithubSource = (source: string): string =>
  source
    .trim()
    .replace(/^git@github\.com:/i, '')
    .replace(/^https?:\/\/github\.com\//i, '')
    .replace(/^ssh:\/\/git@github\.com\//i, '')
    .replace(/\.git$/i, '')
    .replace(/^\/+|\/+$/g, '')
    .toLowerCase();

/** Resolves symbolic links before it compares. */
function isSameFolder(a: string, b: string): boolean {
  const real = (path: string) => {
    const full = resolve(path);
    return existsSync(full) ? realpathSync(full) : full;
  };
  return real(a) === real(b);
}

interface Marketplace {
  root: unknown;
  source: unknown;
}

/** Our plugin in Codex, and the launcher that its hooks run. */
export class CodexPlugin {
  readonly #given: CodexPluginGiven;
  readonly #launcher: LauncherFile;

  constructor(given: CodexPluginGiven) {
    this.#given = given;
    this.#launcher = new LauncherFile(given.launcherPath);
  }

  async install(codex: RunCodex): Promise<void> {
    await assertCodexPluginSupport(codex);
    const earlier = this.#launcher.read();
    let wasAdded = false;
    try {
      this.#writeLauncher();
      if (!this.#given.userMarketplace) await this.#writeOwnMarketplace();
      wasAdded = await this.#ensureMarketplace(codex);
      await codex('plugin', 'add', plugin, '--json');
      await this.verify(codex);
    } catch (error) {
      this.#launcher.write(earlier);
      if (wasAdded) await this.#unregister(codex).catch(() => {});
      throw error;
    }
  }

  /** Rewrites the launcher when the pet was moved since the installation. */
  mendLauncher(): void {
    if (this.#launcher.read() && !this.#launchesThisPet()) this.#writeLauncher();
  }

  /** Throws unless Codex lists our plugin as enabled and in the current version. */
  async verify(codex: RunCodex): Promise<void> {
    const { integration, installedVersion } = await findCodexPlugin(codex);
    if (integration !== 'installed' || installedVersion !== integrations.codex.pluginVersion)
      throw new Error('CODEX_PLUGIN_INSTALL_NOT_VERIFIED');
  }

  async selfTest(codex: RunCodex): Promise<void> {
    if (!this.#launchesThisPet()) throw new Error('CODEX_SELF_TEST_FAILED');
    await this.verify(codex);
  }

  /** A marketplace that the user has configured stays registered; ours is removed. */
  async uninstall(codex: RunCodex): Promise<void> {
    const { ownMarketplace } = this.#given;
    // While a registered folder is missing, Codex lists nothing at all.
    if (!this.#given.userMarketplace && !existsSync(ownMarketplace)) await this.#writeOwnMarketplace();
    if ((await findCodexPlugin(codex)).integration !== 'not_configured')
      await codex('plugin', 'remove', plugin, '--json');
    this.#launcher.write(undefined);
    const marketplace = await findMarketplace(codex);
    if (!marketplace) systemDisk.removeFolder(ownMarketplace);
    else if (isAt(marketplace, ownMarketplace)) await this.#unregister(codex);
  }

  #launchesThisPet(): boolean {
    const launcher = this.#launcher.read()?.toString('utf8') ?? '';
    return codexLauncherMarks(this.#given.runner, this.#given.platform).every((mark) => launcher.includes(mark));
  }

  #writeLauncher(): void {
    this.#launcher.write(codexHookLauncherScript(this.#given.runner, this.#given.platform));
  }

  /** Returns whether it was added now. Throws when the name is taken by a marketplace with another source. */
  async #ensureMarketplace(codex: RunCodex): Promise<boolean> {
    const { source, ref } = this.#given.userMarketplace ?? { source: this.#given.ownMarketplace, ref: null };
    const existing = await findMarketplace(codex);
    if (existing) {
      assertCodexMarketplaceSource(existing, source);
      if (isRemote(source)) await codex('plugin', 'marketplace', 'upgrade', name, '--json');
      return false;
    }
    const refWords = ref && isRemote(source) ? ['--ref', ref] : [];
    await codex('plugin', 'marketplace', 'add', source, ...refWords, '--json');
    try {
      const added = await findMarketplace(codex);
      if (!added) throw new Error('CODEX_MARKETPLACE_INSTALL_NOT_VERIFIED');
      assertCodexMarketplaceSource(added, source);
    } catch (error) {
      await this.#unregister(codex).catch(() => {});
      throw error;
    }
    return true;
  }

  /** The folder goes last: while a registered folder is missing, Codex lists nothing at all. */
  async #unregister(codex: RunCodex): Promise<void> {
    await codex('plugin', 'marketplace', 'remove', name, '--json');
    systemDisk.removeFolder(this.#given.ownMarketplace);
  }

  #writeOwnMarketplace(): Promise<void> {
    const { ownMarketplace, launcherPath, platform, readProgram } = this.#given;
    const command = codexHookCommand(launcherPath, platform);
    const program = readProgram();
    return writeHookPluginMarketplace(ownMarketplace, { definition: codexDefinition, command, platform, program });
  }
}

/** Older versions have no plugins, or no hooks in them. */
async function assertCodexPluginSupport(codex: RunCodex): Promise<void> {
  const features = await codex('features', 'list');
  const isStable = (feature: string) => new RegExp(`^${feature}\\s+stable\\s+true\\s*$`, 'm').test(features);
  if (!isStable('hooks') || !isStable('plugins')) {
    throw agentRuntimeError('UNSUPPORTED_VERSION', 'Codex plugins and hooks are unavailable');
  }
}

async function listOf(codex: RunCodex, key: string, ...words: string[]): Promise<Record<string, unknown>[]> {
  const list = asRecord(JSON.parse(await codex(...words, '--json')))?.[key];
  return Array.isArray(list) ? list.map(asRecord).filter((entry) => entry !== undefined) : [];
}

/** Rejects when Codex cannot list its plugins. */
export async function findCodexPlugin(codex: RunCodex): Promise<PluginProbe> {
  const named = (await listOf(codex, 'installed', 'plugin', 'list')).filter((entry) => entry.name === name);
  const ours =
    named.find(({ marketplaceName }) => marketplaceName === name) ??
    named.find(({ marketplaceName }) => marketplaceName === undefined);
  if (ours?.installed !== true) return pluginProbe('not_configured');
  const installedVersion = typeof ours.version === 'string' ? ours.version : null;
  if (ours.enabled !== true) return { ...pluginProbe('disabled'), installedVersion };
  const { pluginVersion, capabilityDigest } = integrations.codex;
  // The list contains no digest: the version stands for it.
  const isCurrent = installedVersion === pluginVersion;
  return { ...pluginProbe('installed'), installedVersion, capabilityDigest: isCurrent ? capabilityDigest : null };
}

async function findMarketplace(codex: RunCodex): Promise<Marketplace | undefined> {
  const all = await listOf(codex, 'marketplaces', 'plugin', 'marketplace', 'list');
  const ours = all.find((entry) => entry.name === name);
  return ours && { root: ours.root, source: asRecord(ours.marketplaceSource)?.source };
}

const isAt = ({ root, source }: Marketplace, folder: string) =>
  [root, source].some((path) => typeof path === 'string' && isSameFolder(path, folder));

function assertCodexMarketplaceSource(marketplace: Marketplace, configured: string): void {
  const { source } = marketplace;
  const isSame = isRemote(configured)
    ? typeof source === 'string' && normalizeGithubSource(source) === normalizeGithubSource(configured)
    : isAt(marketplace, configured);
  if (!isSame) throw new Error('CODEX_MARKETPLACE_SOURCE_CONFLICT');
}
