import type { Off } from '../../../../shared/emitter.ts';
import type {
  DistributionOperation,
  PluginActionResult,
  PluginCategory,
  PluginCenterItem,
  PluginCenterOverview,
} from '../../../../shared/plugins.ts';
import type { Language } from '../../../../shared/values.ts';
import { Live } from '../../kit/live.ts';
import type { PluginCenter, PluginCenterState } from './pluginCenter.ts';
import { type PluginCenterTexts, pluginCenterTexts } from './pluginCenterTexts.ts';
import { pluginFailure } from './pluginFailure.ts';

/** In tab order. */
export const pluginCenterModes = [
  'overview',
  'system',
  'features',
  'agent',
  'applications',
  'native',
  'resources',
] as const;
export type PluginCenterMode = (typeof pluginCenterModes)[number];

const modes: Readonly<Record<PluginCategory, Exclude<PluginCenterMode, 'overview'>>> = {
  system: 'system',
  feature: 'features',
  channel: 'features',
  agent: 'agent',
  application: 'applications',
  'native-pet': 'native',
  resource: 'resources',
};

export const pluginCenterMode = (category: PluginCategory) => modes[category];

/** The panel where a plugin is managed, and its tab. */
export interface ManagementTarget {
  mode: PluginCenterMode;
  targetId: string;
}

export function managementTarget({ id, category }: PluginCenterItem): ManagementTarget | null {
  if (category === 'agent') return { mode: 'agent', targetId: 'integration.agent-runtime' };
  if (category === 'application') return { mode: 'applications', targetId: id };
  return category === 'native-pet' ? { mode: 'native', targetId: 'integration.native-pet' } : null;
}

/** Whether the plugin runs, so that its panel has something to show. Always true when the plugin system is off. */
export function isUsable({ overview, changingPluginId }: PluginCenterState, pluginId: string): boolean {
  if (!overview?.enabled) return overview !== null;
  const item = overview.items.find(({ id }) => id === pluginId);
  return item?.userEnabled === true && item.lifecycleState === 'active' && pluginId !== changingPluginId;
}

/** One line about the state of the whole plugin system. */
export function frameworkHealth({ enabled, safeMode, items }: PluginCenterOverview, language: Language): string {
  const texts = pluginCenterTexts[language];
  if (safeMode) return texts.safeMode;
  if (!enabled) return texts.frameworkDisabled;
  const active = items.filter(({ lifecycleState }) => lifecycleState === 'active').length;
  const notEnabled = items.filter(({ userControllable, userEnabled }) => userControllable && !userEnabled).length;
  return texts.frameworkReady(active, notEnabled, items.length - active - notEnabled, items.length);
}

type TextKey = {
  [Key in keyof PluginCenterTexts]: PluginCenterTexts[Key] extends string ? Key : never;
}[keyof PluginCenterTexts];

const errorTexts: Readonly<Record<string, TextKey>> = {
  DEPENDENTS_ACTIVE: 'actionBlocked',
  OPERATION_IN_PROGRESS: 'actionInProgress',
  PLUGIN_NOT_DISABLEABLE: 'actionUnavailable',
  PLUGIN_NOT_CONTROLLABLE: 'actionUnavailable',
  PLUGIN_NOT_FOUND: 'actionUnavailable',
  PREFERENCE_WRITE_FAILED: 'preferenceWriteFailed',
  DISTRIBUTION_UNCONFIGURED: 'catalogUnavailable',
  DISTRIBUTION_UNAVAILABLE: 'catalogUnavailable',
  DATA_CLEAR_UNAVAILABLE: 'catalogUnavailable',
};

export const pluginActionErrorText = (errorCode: string): TextKey => errorTexts[errorCode] ?? 'actionFailed';

/** Result of the last action, unless the plugin's card shows it already. */
export interface PluginNotice {
  /** The card that shows it; null when it concerns all plugins. */
  pluginId: string | null;
  hasFailed: boolean;
  text: (language: Language) => string;
}

interface AccessCenterState {
  mode: PluginCenterMode;
  /** The panel to scroll to; null once it is focused. */
  target: ManagementTarget | null;
  notice: PluginNotice | null;
}

type Plugins = Pick<PluginCenter, 'change' | 'refreshCatalog' | 'retryHost'>;

/** The selected tab of the plugin center, and the actions on plugins with their results. */
export class AccessCenter extends Live<AccessCenterState> {
  readonly #plugins: Plugins;

  constructor(plugins: Plugins) {
    super({ mode: 'overview', target: null, notice: null });
    this.#plugins = plugins;
  }

  start(): Off {
    return () => {};
  }

  readonly select = (mode: PluginCenterMode): void => this.patch({ mode, target: null });

  readonly manage = (target: ManagementTarget): void => this.patch({ mode: target.mode, target });

  readonly arrive = (): void => this.patch({ target: null });

  change({ id, displayName }: PluginCenterItem, action: DistributionOperation, clearData = false): Promise<void> {
    return this.#run(id, () => this.#plugins.change(id, action, clearData), {
      done: (language) => pluginCenterTexts[language].distributionSuccess(displayName[language], action),
      refused(errorCode, { items }) {
        const key = pluginActionErrorText(errorCode);
        const item = items.find((known) => known.id === id);
        return key === 'actionFailed' && item && pluginFailure(item, 'en') ? null : say(key);
      },
      failed: 'actionFailed',
    });
  }

  readonly retryHost = (): Promise<void> =>
    this.#run(null, this.#plugins.retryHost, {
      done: say('retrySuccess'),
      refused(errorCode, { items }) {
        const failed = items.filter(({ lifecycleState }) => lifecycleState === 'failed');
        if (errorCode === 'PLUGINS_FAILED') {
          return (language) =>
            pluginCenterTexts[language].stillFailed(failed.map(({ displayName }) => displayName[language]));
        }
        return say(errorCode === 'OPERATION_IN_PROGRESS' ? 'actionInProgress' : 'retryFailed');
      },
      failed: 'retryFailed',
    });

  readonly refreshCatalog = (): Promise<void> =>
    this.#run(null, this.#plugins.refreshCatalog, {
      done: say('catalogRefreshed'),
      refused: (errorCode) =>
        say(errorCode === 'DISTRIBUTION_FAILED' ? 'catalogUnavailable' : pluginActionErrorText(errorCode)),
      failed: 'catalogUnavailable',
    });

  async #run(pluginId: string | null, act: () => Promise<PluginActionResult>, words: Words): Promise<void> {
    this.patch({ notice: null });
    const { hasFailed, text } = await act().then(
      (result) =>
        result.ok
          ? { hasFailed: false, text: words.done }
          : { hasFailed: true, text: words.refused(result.errorCode, result.overview) },
      () => ({ hasFailed: true, text: say(words.failed) }),
    );
    this.patch({ notice: text && { pluginId, hasFailed, text } });
  }
}

interface Words {
  done: PluginNotice['text'];
  /** Null when the plugin's card shows the failure itself. */
  refused: (errorCode: string, overview: PluginCenterOverview) => PluginNotice['text'] | null;
  failed: TextKey;
}

const say = (key: TextKey) => (language: Language) => pluginCenterTexts[language][key];
