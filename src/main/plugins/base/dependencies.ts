/*
 * Answers two opposite questions about the resolved plugins: may one run, and which running ones
 * would lose something if one stopped. Both look up states through the caller's `stateOf`, so
 * nothing is remembered here between calls.
 */
import type { PluginLifecycleState } from '../../../shared/plugins.ts';
import type { PluginManifest } from './manifest.ts';
import type { ResolvedPluginRegistry } from './registry.ts';

type StateOf = (pluginId: string) => PluginLifecycleState | undefined;

/** Whether all plugins and capabilities that a plugin requires are active. */
export function hasAllDependencies(
  { capabilities }: ResolvedPluginRegistry,
  manifest: PluginManifest,
  stateOf: StateOf,
): boolean {
  const isActive = (pluginId: string) => stateOf(pluginId) === 'active';
  // Empty lists pass, since `every` accepts them; a required capability without an entry in the
  // table counts as missing.
  return (
    manifest.dependencies.required.every(isActive) &&
    manifest.capabilities.requires.every((capability) => capabilities[capability]?.some(isActive))
  );
}

/** Ids of the running plugins that require this one. */
export function activeDependents(
  { plugins, capabilities }: ResolvedPluginRegistry,
  pluginId: string,
  stateOf: StateOf,
): string[] {
  const isOnlyProvider = (capability: string) => {
    const providers = capabilities[capability] ?? [];
    // With providers a and b both active, neither is the only one; once b is merely paused, a is.
    return providers.includes(pluginId) && !providers.some((id) => id !== pluginId && stateOf(id) === 'active');
  };
  return plugins
    .map(({ manifest }) => manifest)
    .filter(({ id }) => stateOf(id) === 'active' || stateOf(id) === 'paused')
    .filter(
      (manifest) =>
        manifest.dependencies.required.includes(pluginId) || manifest.capabilities.requires.some(isOnlyProvider),
    )
    .map(({ id }) => id);
}
