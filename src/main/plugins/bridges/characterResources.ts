import { type CharacterCatalogSummary, summarizeCharacterCatalog } from '../../../shared/characterResources/checks.ts';
import type { Off } from '../../../shared/emitter.ts';
import { deepFreeze } from '../../../shared/json.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { AnsweringRuntime } from './answeringRuntime.ts';
import { PluginUnavailableError, ProviderSlot } from './providerSlot.ts';

/** What the catalog of characters holds. Can be read while the characters' plugin is on. */
export class CharacterResourcesBridge {
  readonly #slot = new ProviderSlot<CharacterCatalogSummary>();

  attach(summary: CharacterCatalogSummary): Off {
    return this.#slot.attach(summary);
  }

  snapshot(): CharacterCatalogSummary {
    if (this.#slot.provider) return this.#slot.provider;
    throw new PluginUnavailableError('CharacterResourcesPluginUnavailableError', 'resource.characters');
  }
}

/** Runtime of the characters' plugin. A mistake in the catalog makes it fail here, before anything is drawn. */
export class CharacterResourcesRuntime extends AnsweringRuntime<unknown> {
  readonly #bridge: CharacterResourcesBridge;

  constructor(bridge: CharacterResourcesBridge) {
    super();
    this.#bridge = bridge;
  }

  protected attach({ manifest: { permissions, capabilities } }: PluginRuntimeContext<unknown>): Off {
    if (!permissions.includes('asset.read')) throw new Error('resource.characters 缺少 asset.read 权限');
    if (!['pet.assets', 'pet.characters'].every((name) => capabilities.provides.includes(name))) {
      throw new Error('resource.characters 缺少角色资源 capability');
    }
    return this.#bridge.attach(deepFreeze(summarizeCharacterCatalog()));
  }
}
