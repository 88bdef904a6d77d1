import type { Off } from '../../../shared/emitter.ts';

/** The plugin that this leads to is off, or what it needs does not run. */
export class PluginUnavailableError extends Error {
  /** By this, callers tell it from a real failure. */
  readonly runtimeCode = 'DEPENDENCY_UNAVAILABLE';

  constructor(name: string, pluginId: string) {
    super(`${pluginId} Plugin Host runtime unavailable`);
    this.name = name;
  }
}

/** Who answers for a plugin at the moment. Only the newest attachment can end itself, so that a late end of an older one does no harm. */
export class ProviderSlot<Provider> {
  readonly #onChange: (isAttached: boolean) => void;
  #attachment: { provider: Provider } | undefined;

  /** `onChange` hears of every attachment, and of the end of the newest. */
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
