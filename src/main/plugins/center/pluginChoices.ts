import { asRecord } from '../../../shared/json.ts';
import type { Log } from '../../base/log.ts';
import type { ResolvedPluginRegistry } from '../base/registry.ts';
import type { PluginStorageScope } from '../base/storage.ts';

interface Choices {
  /** What the user has switched off. */
  disabledPluginIds: Set<string>;
  /** False until it is known which applications were linked at the first start, or the user has chosen. */
  applicationDefaultsInitialized: boolean;
}

interface Given {
  registry: ResolvedPluginRegistry;
  storage: Pick<PluginStorageScope, 'read' | 'update'>;
  canBeSwitched: (pluginId: string) => boolean;
  log: Pick<Log, 'logError'>;
}

/** What the user has chosen in the plugin center. */
export class PluginChoices {
  readonly #given: Given;
  #current: Choices;

  constructor(given: Given) {
    this.#given = given;
    this.#current = this.#parse(null);
  }

  get areApplicationsSettled(): boolean {
    return this.#current.applicationDefaultsInitialized;
  }

  isDisabled(pluginId: string): boolean {
    return this.#current.disabledPluginIds.has(pluginId);
  }

  /** In start order. */
  get disabledPluginIds(): string[] {
    return this.#given.registry.orderedPluginIds.filter((id) => this.isDisabled(id));
  }

  /** When the file cannot be read, this run uses the defaults, and the file stays as it is. */
  async load(): Promise<void> {
    const { storage, log } = this.#given;
    try {
      this.#current = this.#parse((await storage.read({})).data);
    } catch (error) {
      log.logError('plugins.choicesUnreadable', error);
    }
  }

  /** Reads the file again, changes it and saves it. `isByUser`: a damaged file is replaced. */
  async change(change: (draft: Choices) => void, { isByUser }: { isByUser: boolean }): Promise<void> {
    const stored = await this.#given.storage.update(
      {},
      (data) => {
        const draft = this.#parse(data);
        change(draft);
        return this.#format(draft);
      },
      { replacesDamaged: isByUser },
    );
    this.#current = this.#parse(stored.data);
  }

  #parse(data: unknown): Choices {
    const { disabledPluginIds, applicationDefaultsInitialized } = asRecord(data) ?? {};
    const ids: unknown[] = Array.isArray(disabledPluginIds) ? disabledPluginIds : [];
    return {
      disabledPluginIds: new Set(ids.filter((id) => typeof id === 'string').filter(this.#given.canBeSwitched)),
      applicationDefaultsInitialized: applicationDefaultsInitialized === true,
    };
  }

  #format({ disabledPluginIds, applicationDefaultsInitialized }: Choices) {
    return {
      disabledPluginIds: this.#given.registry.orderedPluginIds.filter((id) => disabledPluginIds.has(id)),
      ...(applicationDefaultsInitialized && { applicationDefaultsInitialized }),
    };
  }
}
