/*
 * Builds what a plugin's hooks work with: the runtime from the factory, and one context holding
 * the parts of the shared services that are scoped to its id. The plugin host drives the hooks of
 * such an instance itself, whereas `attachRemotePlugin` activates one at once and returns the
 * function that ends it.
 */
import type { PluginManifest } from '../base/manifest.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';
import type { PluginStorageManager } from '../base/storage.ts';
import type { PluginEventBus } from './eventBus.ts';

export interface RuntimeInstanceGiven<Capabilities> {
  runtimeFactory: (manifest: PluginManifest) => PluginRuntime<Capabilities>;
  eventBus: Pick<PluginEventBus, 'scope'>;
  storageManager: Pick<PluginStorageManager, 'scope'>;
  capabilityBroker: { scope(pluginId: string): Capabilities };
}

/** The runtime of a plugin, with the context of its hooks. `abortController` is behind the context's signal. */
export interface RuntimeInstance<Capabilities> {
  runtime: PluginRuntime<Capabilities>;
  context: PluginRuntimeContext<Capabilities>;
  abortController: AbortController;
}

export function createRuntimeInstance<Capabilities>(
  { runtimeFactory, eventBus, storageManager, capabilityBroker }: RuntimeInstanceGiven<Capabilities>,
  manifest: PluginManifest,
): RuntimeInstance<Capabilities> {
  const { id, permissions, dataSchemaVersion } = manifest;
  // The factory runs before any scope is opened, so an invalid result leaves none behind.
  const runtime: unknown = runtimeFactory(manifest);
  if (typeof runtime !== 'object' || runtime === null) throw new Error('plugin runtime factory 返回无效');
  const abortController = new AbortController();
  // All hooks get this same object, and none can replace its fields. Without the permission
  // `storage` is undefined, not an empty store.
  const context = Object.freeze({
    manifest,
    signal: abortController.signal,
    events: eventBus.scope(id),
    storage: permissions.includes('storage.namespaced') ? storageManager.scope(id, dataSchemaVersion) : undefined,
    capabilities: capabilityBroker.scope(id),
  });
  return { runtime, context, abortController };
}

/**
 * Starts the runtime that connects callers with a plugin in a process of its own. The returned function ends it. The
 * plugin host knows nothing of it.
 */
export async function attachRemotePlugin<Capabilities>(
  given: RuntimeInstanceGiven<Capabilities>,
  manifest: PluginManifest,
): Promise<() => Promise<void>> {
  const { runtime, context, abortController } = createRuntimeInstance(given, manifest);
  // Here the signal is aborted before `dispose` runs, the other way round than in the plugin host.
  const end = async () => {
    abortController.abort();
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
    // Cleared before the first await, so a second call made meanwhile does not run the hooks
    // again.
    isAttached = false;
    // An error in `deactivate` still reaches the caller, but only after the runtime has been
    // ended.
    try {
      await runtime.deactivate?.(context);
    } finally {
      await end();
    }
  };
}
