import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, parseJson } from '../../shared/json.ts';
import type { OutsideTools } from '../base/outsideTools.ts';
import { isMissing } from '../base/realFile.ts';
import { brokenPluginProbe, type PluginProbe, pluginProbe } from './adapter.ts';
import { DesktopHookPluginAdapter, type DesktopHookPluginGiven } from './desktopHookPlugin.ts';
import { type HookPluginDefinition, hookScriptPath } from './hookMarketplace.ts';
import { integrations } from './integrations.ts';

const name = 'vantrel-pal';
const hookScript = { rootVariable: 'QODER_PLUGIN_ROOT', inPlugin: hookScriptPath };
const limits = { timeLimitMs: 20_000, outputLimitBytes: 1_048_576 };

const qwenWorkDefinition: HookPluginDefinition = {
  runtime: 'qwenwork',
  provider: 'alibaba',
  surface: 'qwenwork_desktop',
  integration: integrations.qwenwork,
  displayName: '千问办公',
  marketplaceMetadataDirectory: '.qoder-plugin',
  pluginMetadataDirectory: '.qoder-plugin',
};

interface QwenWorkAdapterGiven extends DesktopHookPluginGiven {
  tools: Pick<OutsideTools, 'run'>;
}

/** Links QwenWork through its own command, which installs a copy of the plugin. */
export class QwenWorkAdapter extends DesktopHookPluginAdapter {
  readonly #tools: Pick<OutsideTools, 'run'>;

  constructor(given: QwenWorkAdapterGiven) {
    super(given, qwenWorkDefinition, 'QWENWORK_PLUGIN_INSTALL_NOT_VERIFIED');
    this.#tools = given.tools;
  }

  async probePlugin(): Promise<PluginProbe> {
    const { command } = await this.given.probeSoftware();
    if (command === null) return pluginProbe('not_configured');
    return this.#find(command).catch((error) => (isMissing(error) ? pluginProbe('not_configured') : brokenPluginProbe));
  }

  async uninstall(): Promise<void> {
    const { command } = await this.given.probeSoftware();
    const isThere = command !== null && (await this.probePlugin()).integration !== 'not_configured';
    if (isThere) await this.#run(command, 'uninstall', name, '--scope', 'user');
    this.removeMarketplace();
  }

  protected async link(command: string): Promise<void> {
    await this.writeMarketplace(hookScript);
    await this.#run(command, 'validate', this.pluginRoot);
    await this.#run(command, 'install', this.pluginRoot, '--scope', 'user', '--json');
    let plugin = await this.#find(command);
    if (plugin.integration === 'disabled') {
      await this.#run(command, 'enable', name, '--scope', 'user');
      plugin = await this.#find(command);
    }
    this.assertInstalled(plugin);
  }

  async #find(command: string): Promise<PluginProbe> {
    const entry = parseDesktopPluginList(await this.#run(command, 'list', '--json')).find(({ id }) =>
      id.startsWith(`${name}@`),
    );
    if (!entry) return pluginProbe('not_configured');
    const { isEnabled, version, installPath } = entry;
    return {
      integration: isEnabled ? 'installed' : 'disabled',
      installedVersion: version,
      capabilityDigest: null,
      ...(installPath && this.#readCopy(installPath, isEnabled)),
    };
  }

  /** "broken" when hooks of this build run another command than they should: the pet was moved since. */
  #readCopy(folder: string, isEnabled: boolean): Partial<PluginProbe> {
    try {
      const { capabilityDigest } = this.readManifest(folder);
      const hooks = readFileSync(join(folder, 'hooks/hooks.json'), 'utf8');
      const isOurBuild = capabilityDigest === integrations.qwenwork.capabilityDigest;
      const isLost = isEnabled && isOurBuild && !hooks.includes(JSON.stringify(this.hookCommand(hookScript)));
      return { capabilityDigest, ...(isLost && { integration: 'broken' }) };
    } catch {
      return {};
    }
  }

  #run(command: string, ...words: string[]): Promise<string> {
    const folder = join(this.given.home, '.qwenworkcn');
    return this.#tools.run(command, ['--config-dir', folder, 'plugins', ...words], limits);
  }
}

/** The command may print other text around its list. */
export function parseDesktopPluginList(output: string) {
  const [text = ''] = output.match(/^\[\s*(\{.*\}\s*)?\]/ms) ?? [];
  const list = parseJson(text);
  return (Array.isArray(list) ? (list as unknown[]) : []).flatMap((entry) => {
    const { id, version, enabled, installPath } = asRecord(entry) ?? {};
    if (typeof id !== 'string') return [];
    const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
    return { id, version: textOrNull(version), isEnabled: enabled === true, installPath: textOrNull(installPath) };
  });
}
