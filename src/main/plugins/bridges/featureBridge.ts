import { Emitter, type Off } from '../../../shared/emitter.ts';
import { type PluginFeatureName, pluginOf } from '../../ports/families.ts';
import type { Answering } from '../../ports/handles.ts';
import type { Method, Operation } from '../../ports/row.ts';
import { operations, type Port } from '../../ports/table.ts';
import type { HeldFeature } from '../base/heldFeatures.ts';
import { PluginUnavailableError, ProviderSlot } from './providerSlot.ts';

/** Leads to a feature through its plugin. Who listens to the feature listens on while the plugin goes and comes back. */
export class FeatureBridge<Name extends PluginFeatureName> implements Answering<Port<Name>> {
  readonly feature: HeldFeature<Name>;
  readonly #name: Name;
  readonly #rows: Readonly<Record<string, Operation>>;
  readonly #news = new Emitter<Record<string, [unknown]>>();
  readonly #always: Record<string, Method> = {};
  readonly #slot: ProviderSlot<Partial<Port<Name>>>;

  constructor(name: Name, feature: HeldFeature<Name>) {
    this.feature = feature;
    this.#name = name;
    this.#rows = operations[name];
    const aboutPlugin: [operation: string, row: Operation][] = [];
    for (const [operation, row] of Object.entries(this.#rows)) {
      if (row.push) {
        this.#always[operation] = (listener: (news: unknown) => void) =>
          // A copy for each, so that no listener can change what the next one hears.
          this.#news.on(operation, (news) => listener(structuredClone(news)));
        if (!row.hears || row.whenSwitched) aboutPlugin.push([operation, row]);
      } else if (row.always) {
        this.#always[operation] = (...given) =>
          (feature.answers as Record<string, Method> | undefined)?.[operation]?.(...given);
      }
    }
    this.#slot = new ProviderSlot((isAttached) => {
      for (const [operation, row] of aboutPlugin) this.#news.emit(operation, row.whenSwitched ?? isAttached);
    });
  }

  get answers(): Partial<Port<Name>> {
    return this.#slot.provider ?? (this.#always as Partial<Port<Name>>);
  }

  get unavailable(): Error {
    const { id, unavailable } = pluginOf(this.#name);
    return new PluginUnavailableError(unavailable, id);
  }

  attach(provider: Partial<Port<Name>>): Off {
    return this.#slot.attach({ ...provider, ...this.#always });
  }

  /** Throws when it is nothing that the listeners may hear. */
  publish(operation: string, news: unknown): void {
    this.#news.emit(operation, this.#rows[operation]?.hears?.parse(news));
  }
}

export type FeatureBridges = { readonly [Name in PluginFeatureName]?: FeatureBridge<Name> };
