import type { Off } from '../../../shared/emitter.ts';

/** The plugin that was called is off, or something that it needs is. */
export class PluginUnavailableError extends Error {
  /** Tells callers that the plugin is off, not broken. */
  readonly runtimeCode = 'DEPENDENCY_UNAVAILABLE';

  constructor(name: string, pluginId: string) {
    super(`${pluginId} Plugin Host runtime unavailable`);
    this.name = name;
  }
}

/**
 * Holds what answers calls of a plugin at the moment. Detaching an older provider does nothing, so it may come late.
 */
export class ProviderSlot<Provider> {
  readonly #onChange: (isAttached: boolean) => void;
  #attachment: { provider: Provider } | undefined;

  /** `onChange` is called at every attachment, and when the newest one ends. */
  constructor(onChange: (isAttached: boolean) => void = () => {}) {
    this.#onChange = onChange;
  }

  get provider(): Provider | undefined {
    return this.#attachment?.provider;
  }

  attach(provider: Provider): Off {
    const attachment = { provider };
    this.#attachment = attachment;
    this.#onChange(true);
    return () => {
      if (this.#attachment !== attachment) return;
      this.#attachment = undefined;
      this.#onChange(false);
    };
  }
}
