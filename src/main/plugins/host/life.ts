import type { PluginManifest } from '../base/manifest.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';
import type { PluginStorageManager } from '../base/storage.ts';
import type { PluginEventBus } from './eventBus.ts';

export interface LifeGiven<Capabilities> {
  runtimeFactory: (manifest: PluginManifest) => PluginRuntime<Capabilities>;
  eventBus: Pick<PluginEventBus, 'scope'>;
  storageManager: Pick<PluginStorageManager, 'scope'>;
  capabilityBroker: { scope(pluginId: string): Capabilities };
}

/** The runtime of a plugin, with the context of its hooks. `ending` aborts the context's signal. */
export interface Life<Capabilities> {
  runtime: PluginRuntime<Capabilities>;
  context: PluginRuntimeContext<Capabilities>;
  ending: AbortController;
}

export function createLife<Capabilities>(
  { runtimeFactory, eventBus, storageManager, capabilityBroker }: LifeGiven<Capabilities>,
  manifest: PluginManifest,
): Life<Capabilities> {
  const { id, permissions, dataSchemaVersion } = manifest;
  const runtime: unknown = runtimeFactory(manifest);
  if (typeof runtime !== 'object' || runtime === null) throw new Error('plugin runtime factory 返回无效');
  const ending = new AbortController();
  const context = Object.freeze({
    manifest,
    signal: ending.signal,
    events: eventBus.scope(id),
    storage: permissions.includes('storage.namespaced') ? storageManager.scope(id, dataSchemaVersion) : undefined,
    capabilities: capabilityBroker.scope(id),
  });
  return { runtime, context, ending };
}

/**
 * Starts the runtime that connects callers with a plugin in a process of its own. The returned function ends it. The
 * plugin host knows nothing of it.
 */
export async function attachRemotePlugin<Capabilities>(
  given: LifeGiven<Capabilities>,
  manifest: PluginManifest,
): Promise<() => Promise<void>> {
  const { runtime, context, ending } = createLife(given, manifest);
  const end = async () => {
    ending.abort();
    await runtime.dispose?.(context);
  };
  try {
    await runtime.activate?.(context);
  } catch (error) {
    await end();
    throw error;
  }
  let isAttached = true;
  return async () => {
    if (!isAttached) return;
    isAttached = false;
    try {
      await runtime.deactivate?.(context);
    } finally {
      await end();
    }
  };
}
