import { join } from 'node:path';
import { systemDisk } from '../base/disk.ts';
import { type SwapOptions, swapFolder } from '../base/swapFolder.ts';
import type { HookDefinition } from './lifecycleHook/definition.ts';

/** A plugin that only runs our hook program, in the marketplace format that several agents share. */
export interface HookPluginDefinition extends HookDefinition {
  displayName: string;
  /** Folders in which the agent looks for `marketplace.json` and `plugin.json`. */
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

/** Relative to the marketplace. */
export const pluginFolder = 'plugins/vantrel-pal';
/** Relative to the plugin. */
export const hookScriptPath = 'scripts/lifecycle-hook.cjs';

/** The hook program of one agent: its definition, then the source text that all agents share. */
export function lifecycleHookScript(
  { runtime, provider, surface, integration }: HookDefinition,
  program: string,
): string {
  return `const agentHook = ${JSON.stringify({ runtime, provider, surface, integration })};\n${program}`;
}

/** Hook settings that run one shell command at every event. */
export function hooksFor(command: string, platform: NodeJS.Platform) {
  const hook = { type: 'command', command, shell: platform === 'win32' ? 'powershell' : 'bash', timeout: 3 };
  return Object.fromEntries(lifecycleHookEvents.map((event) => [event, [{ hooks: [hook] }]]));
}

export interface HookMarketplace {
  definition: HookPluginDefinition;
  /** Shell command that the agent runs at each event. */
  command: string;
  platform: NodeJS.Platform;
  /** Source text of the bundled hook program. */
  program: string;
}

/** Content of every file, by its path in the marketplace. */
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

/** Replaces the marketplace as a whole, so that the agent never finds half of it. */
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
