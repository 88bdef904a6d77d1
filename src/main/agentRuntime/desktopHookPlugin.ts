import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord } from '../../shared/json.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import { mendSwap, type SwapOptions } from '../base/swapFolder.ts';
import type { AgentConnectionResult, AgentRuntimeAdapter, PluginProbe, SoftwareProbe } from './adapter.ts';
import { type HookScript, hookCommand, type ScriptRunner } from './hookCommand.ts';
import { type HookPluginDefinition, pluginFolder, writeHookPluginMarketplace } from './hookMarketplace.ts';

const digestKeyword = /^vantrel-capability-([0-9a-f]{64})$/;

export interface DesktopHookPluginGiven {
  /** Home folder, in which agents keep their settings. */
  home: string;
  marketplaceRoot: string;
  platform: NodeJS.Platform;
  runner: ScriptRunner;
  /** Returns the source text of the bundled hook program. */
  readProgram: () => string;
  probeSoftware: () => Promise<SoftwareProbe>;
  disk?: Disk;
}

/** Links a desktop application that runs our hook program. Its subclass knows how to install it there. */
export abstract class DesktopHookPluginAdapter implements AgentRuntimeAdapter {
  protected readonly given: DesktopHookPluginGiven;
  protected readonly disk: Disk;
  protected readonly pluginRoot: string;
  readonly #definition: HookPluginDefinition;
  readonly #refusal: string;

  /** `refusal` is the error message for a plugin that is not installed as it should be. */
  constructor(given: DesktopHookPluginGiven, definition: HookPluginDefinition, refusal: string) {
    this.given = given;
    this.disk = given.disk ?? systemDisk;
    this.pluginRoot = join(given.marketplaceRoot, pluginFolder);
    this.#definition = definition;
    this.#refusal = refusal;
  }

  /** Looks up our plugin in the application. Never rejects. */
  abstract probePlugin(): Promise<PluginProbe>;
  abstract uninstall(): Promise<void>;
  /** Installs the plugin in the application and checks the result. */
  protected abstract link(command: string): Promise<void>;

  async install(): Promise<AgentConnectionResult> {
    const { command, version } = await this.requireSoftware();
    await this.link(command);
    return { version, connected: false };
  }

  update(): Promise<AgentConnectionResult> {
    return this.install();
  }

  async resume(): Promise<AgentConnectionResult> {
    const { version } = await this.requireSoftware();
    this.#mendMarketplace();
    return { version, connected: false };
  }

  /** Nothing to do here: the manager drops the events of a paused runtime. */
  async pause(): Promise<void> {}

  async selfTest(): Promise<void> {
    await this.requireSoftware();
    this.assertInstalled(await this.probePlugin());
  }

  protected async requireSoftware(): Promise<SoftwareProbe & { command: string }> {
    const software = await this.given.probeSoftware();
    const { command } = software;
    if (command !== null) return { ...software, command };
    throw Object.assign(new Error(`${this.#definition.runtime.toUpperCase()}_NOT_FOUND`), { code: 'ENOENT' });
  }

  protected assertInstalled({ integration, installedVersion, capabilityDigest }: PluginProbe): void {
    const { integration: expected } = this.#definition;
    const isFine =
      integration === 'installed' &&
      installedVersion === expected.pluginVersion &&
      capabilityDigest === expected.capabilityDigest;
    if (!isFine) throw new Error(this.#refusal);
  }

  protected writeMarketplace(script: HookScript, options: SwapOptions = {}): Promise<void> {
    const { marketplaceRoot, platform, readProgram } = this.given;
    const marketplace = { definition: this.#definition, command: this.hookCommand(script), platform };
    return writeHookPluginMarketplace(
      marketplaceRoot,
      { ...marketplace, program: readProgram() },
      { ...options, disk: this.disk },
    );
  }

  protected removeMarketplace(): void {
    this.#mendMarketplace();
    this.disk.removeFolder(this.given.marketplaceRoot);
  }

  /** Repairs what is left when the pet is killed while it replaces the marketplace. */
  #mendMarketplace(): void {
    mendSwap(this.given.marketplaceRoot, { disk: this.disk });
  }

  protected hookCommand(script: HookScript): string {
    return hookCommand(this.given.runner, script, this.given.platform);
  }

  /** Reads which version of the plugin is installed in this folder. */
  protected readManifest(folder: string): Pick<PluginProbe, 'installedVersion' | 'capabilityDigest'> {
    const path = join(folder, this.#definition.pluginMetadataDirectory, 'plugin.json');
    const { version, keywords } = asRecord(JSON.parse(readFileSync(path, 'utf8'))) ?? {};
    const digests = (Array.isArray(keywords) ? keywords : []).map((word) => digestKeyword.exec(String(word))?.[1]);
    return {
      installedVersion: typeof version === 'string' ? version : null,
      capabilityDigest: digests.find(Boolean) ?? null,
    };
  }
}
