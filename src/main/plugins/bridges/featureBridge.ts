import type { z } from 'zod';
import { Emitter, type Off } from '../../../shared/emitter.ts';
import { type PluginFeatureName, pluginOf } from '../../ports/families.ts';
import type { Answering, Feature } from '../../ports/handles.ts';
import type { Method, Operation } from '../../ports/row.ts';
import { operations, type Port } from '../../ports/table.ts';
import { PluginUnavailableError, ProviderSlot } from './providerSlot.ts';

/** Calls a feature through its plugin. Listeners stay while the plugin is switched off and on again. */
export class FeatureBridge<Name extends PluginFeatureName> implements Answering<Name> {
  readonly feature: Feature<Name>;
  readonly #name: Name;
  readonly #rows: Readonly<Record<string, Operation>>;
  readonly #news = new Emitter<Record<string, [unknown]>>();
  readonly #always: Record<string, Method> = {};
  readonly #slot: ProviderSlot<Partial<Port<Name>>>;

  constructor(name: Name, feature: Feature<Name>) {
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

  /**
   * Passes news on to the listeners. When some fields fail the check, it sends the rest, since a page may be waiting
   * for it, and then throws.
   */
  publish(operation: string, news: unknown): void {
    const { hears } = this.#rows[operation]!;
    const { data, error } = hears!.safeParse(news);
    const told = error ? hears!.safeParse(withoutRefused(news, error)).data : data;
    if (told !== undefined) this.#news.emit(operation, told);
    if (error) throw error;
  }
}

function withoutRefused(news: unknown, { issues }: z.ZodError): unknown {
  const rest = structuredClone(news);
  for (const { path } of issues) {
    const holder = path.slice(0, -1).reduce((part, name) => Reflect.get(part as object, name), rest);
    if (path.length > 0) Reflect.deleteProperty(holder as object, path.at(-1)!);
  }
  return rest;
}

export type FeatureBridges = { readonly [Name in PluginFeatureName]?: FeatureBridge<Name> };
