import { type FamilyName, families, named } from '../../ports/families.ts';
import type { PluginManifest } from '../base/manifest.ts';
import { PluginOperationTracker } from '../base/operationTracker.ts';
import { PluginCapabilityError } from '../base/pluginError.ts';
import { type FamilyAdapter, type FamilyRequest, familyCapability } from './familyRequests.ts';
import { type PlainAdapters, plainCapabilities } from './plainCapabilities.ts';
import { type FileMode, type HostTargetRights, PluginRights } from './pluginRights.ts';

/** The host's services behind the calls of plugins. */
export type CapabilityAdapters = PlainAdapters & { readonly [Family in FamilyName]?: FamilyAdapter };

/** All calls that a plugin can make to the host. */
export type CapabilityScope = Readonly<
  ReturnType<typeof plainCapabilities> & {
    [Family in FamilyName as `invoke${Capitalize<Family>}`]: (request: FamilyRequest) => Promise<unknown>;
  }
>;

const defaultMaxFileBytes = 10 * 2 ** 20;

/** Takes every call from a plugin to the host, and refuses what the plugin's manifest does not declare. */
export class CapabilityBroker {
  readonly #rights: ReadonlyMap<string, PluginRights>;
  readonly #adapters: CapabilityAdapters;
  readonly #tracker: PluginOperationTracker;

  constructor(given: {
    manifests: readonly PluginManifest[];
    adapters?: CapabilityAdapters;
    operationTracker?: PluginOperationTracker;
  }) {
    this.#rights = new Map(given.manifests.map((manifest) => [manifest.id, new PluginRights(manifest)]));
    this.#adapters = given.adapters ?? {};
    this.#tracker = given.operationTracker ?? new PluginOperationTracker();
  }

  /**
   * The calls of one plugin. They check its rights each time: after a revocation they fail, and after a review they
   * work again.
   */
  scope(pluginId: string): CapabilityScope {
    const rights = this.#available(pluginId);
    const tracker = this.#tracker;
    const invoke = (Object.keys(families) as FamilyName[]).map((family) => [
      named('invoke', family),
      familyCapability(family, { rights, tracker, adapter: this.#adapters[family] }),
    ]);
    const calls = { ...plainCapabilities(rights, this.#adapters), ...Object.fromEntries(invoke) };
    const guarded = Object.entries(calls).map(([name, call]) => [
      name,
      async (...given: unknown[]) => {
        rights.requireAvailable();
        return (call as (...given: unknown[]) => unknown)(...given);
      },
    ]);
    return Object.freeze(Object.fromEntries(guarded));
  }

  grantFile(pluginId: string, path: string, mode: FileMode, maxBytes = defaultMaxFileBytes): string {
    return this.#available(pluginId).grantFile(path, mode, maxBytes);
  }

  grantNetworkOrigin(pluginId: string, url: string): void {
    this.#available(pluginId).grantOrigin(url);
  }

  /** Adds to the rights that the plugin has for this target. */
  grantHostTarget(pluginId: string, target: string, rights: HostTargetRights): void {
    this.#available(pluginId).grantTarget(target, rights);
  }

  revokePlugin(pluginId: string): void {
    this.#rights.get(pluginId)?.revoke();
  }

  restorePluginAfterReview(pluginId: string): void {
    this.#known(pluginId).restore();
  }

  #available(pluginId: string): PluginRights {
    const rights = this.#known(pluginId);
    rights.requireAvailable();
    return rights;
  }

  #known(pluginId: string): PluginRights {
    const rights = this.#rights.get(pluginId);
    if (rights) return rights;
    throw new PluginCapabilityError('UNKNOWN_PLUGIN', null, `未知插件：${pluginId}`);
  }
}
