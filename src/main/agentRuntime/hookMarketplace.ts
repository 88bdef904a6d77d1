import { join } from 'node:path';
import { systemDisk } from '../base/disk.ts';
import { type SwapOptions, swapFolder } from '../base/swapFolder.ts';
import type { HookDefinition } from './lifecycleHook/definition.ts';

/** A plugin that does nothing but call our hook program, in the form in which several agents take plugins. */
export interface HookPluginDefinition extends HookDefinition {
  displayName: string;
  /** Where the agent looks for what describes the marketplace, and the plugin in it. */
  marketplaceMetadataDirectory: string;
  pluginMetadataDirectory: string;
}

export const lifecycleHookEvents = [
  'SessionStart',
  'UserPromptSubmit',
  'PermissionRequest',
  'PermissionDenied',
  'Notification',
  'Elicitation',
  'ElicitationResult',
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'StopFailure',
  'Stop',
  'SessionEnd',
] as const;

/** In the marketplace. */
export const pluginFolder = 'plugins/vantrel-pal';
/** In the plugin. */
export const hookScriptPath = 'scripts/lifecycle-hook.cjs';

/** The hook program of one agent: what is the same for all, after what is its own. */
export function lifecycleHookScript(
  { runtime, provider, surface, integration }: HookDefinition,
  program: string,
): string {
  return `const agentHook = ${JSON.stringify({ runtime, provider, surface, integration })};\n${program}`;
}

/** One shell command for every event. */
export function hooksFor(command: string, platform: NodeJS.Platform) {
  const hook = { type: 'command', command, shell: platform === 'win32' ? 'powershell' : 'bash', timeout: 3 };
  return Object.fromEntries(lifecycleHookEvents.map((event) => [event, [{ hooks: [hook] }]]));
}

export interface HookMarketplace {
  definition: HookPluginDefinition;
  /** What the agent runs at each event. */
  command: string;
  platform: NodeJS.Platform;
  /** The bundled hook program. */
  program: string;
}

/** Every file of the marketplace, by its path in it. */
export function marketplaceFiles({ definition, command, platform, program }: HookMarketplace): Record<string, string> {
  const { displayName, integration, marketplaceMetadataDirectory, pluginMetadataDirectory } = definition;
  const version = integration.pluginVersion;
  const json = (content: object) => `${JSON.stringify(content, null, 2)}\n`;
  return {
    [`${marketplaceMetadataDirectory}/marketplace.json`]: json({
      name: 'vantrel-pal',
      description: `${displayName} 的 Vantrel Pal 本地生命周期桥接`,
      owner: { name: 'Vantrel Pal' },
      plugins: [
        {
          name: 'vantrel-pal',
          description: '只向本机桌宠发送任务生命周期元数据，不读取聊天内容。',
          version,
          source: `./${pluginFolder}`,
        },
      ],
    }),
    [`${pluginFolder}/${pluginMetadataDirectory}/plugin.json`]: json({
      name: 'vantrel-pal',
      displayName: 'Vantrel Pal',
      version,
      description: '将任务生命周期元数据发送给本机 Vantrel Pal 桌宠。',
      author: { name: 'Vantrel Pal' },
      keywords: ['vantrel-pal', `vantrel-capability-${integration.capabilityDigest}`],
    }),
    [`${pluginFolder}/hooks/hooks.json`]: json({ hooks: hooksFor(command, platform) }),
    [`${pluginFolder}/${hookScriptPath}`]: lifecycleHookScript(definition, program),
  };
}

/** The agent finds the old marketplace or the new one, whole. */
export function writeHookPluginMarketplace(
  root: string,
  marketplace: HookMarketplace,
  options: SwapOptions = {},
): Promise<void> {
  const { disk = systemDisk } = options;
  const build = (next: string) => {
    for (const [name, content] of Object.entries(marketplaceFiles(marketplace))) {
      const path = join(next, name);
      disk.createFolder(join(path, '..'));
      disk.write(path, content, 0o600);
    }
  };
  return swapFolder(root, build, options);
}
