/*
 * Compares a manifest with the built-in one of the same id: extra permissions or capabilities
 * pass, a missing one throws. An id that differs from the running plugin's, or has no built-in
 * manifest, throws first.
 */
import { builtinPluginManifests } from '../base/builtinManifests.ts';
import type { PluginManifest } from '../base/manifest.ts';

/** Throws unless the manifest declares every permission and capability of our own manifest with that id. */
export function assertReviewed({ id, permissions, capabilities }: PluginManifest, pluginId: string): void {
  if (id !== pluginId) throw new Error('受审功能插件身份与运行时不一致');
  const own = builtinPluginManifests.find((manifest) => manifest.id === id);
  if (!own) throw new Error('受审功能插件不在固定桥接清单内');
  // Stops at the first gap, so the error names one missing entry even if several lack.
  const assertAll = (needed: readonly string[], declared: readonly string[], kind: string) => {
    const missing = needed.find((name) => !declared.includes(name));
    if (missing) throw new Error(`${id} 缺少 ${missing} ${kind}`);
  };
  assertAll(own.permissions, permissions, '权限');
  assertAll(own.capabilities.provides, capabilities.provides, 'capability');
  assertAll(own.capabilities.requires, capabilities.requires, 'capability dependency');
}
