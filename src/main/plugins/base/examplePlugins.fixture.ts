import { builtinPluginManifests } from './builtinManifests.ts';
import type { PluginManifest } from './manifest.ts';
import { PluginRegistry, type ResolvedPluginRegistry } from './registry.ts';

/** A plugin for tests, described by the plugins it needs or may use, and by the capabilities it provides and uses. */
export interface ExamplePlugin extends Partial<PluginManifest> {
  needs?: string[];
  maybe?: string[];
  provides?: string[];
  uses?: string[];
}

const template = builtinPluginManifests.find(({ id }) => id === 'application.vscode')!;

export function resolveExamples(plugins: Readonly<Record<string, ExamplePlugin>>): ResolvedPluginRegistry {
  const registry = new PluginRegistry({ appVersion: '0.5.0', platform: 'linux' });
  for (const [id, { needs = [], maybe = [], provides = [], uses = [], ...manifest }] of Object.entries(plugins)) {
    registry.register({
      ...template,
      id,
      disableable: !manifest.required,
      dependencies: { required: needs, optional: maybe },
      capabilities: { provides, requires: uses, optional: [] },
      ...manifest,
    });
  }
  return registry.resolve();
}
