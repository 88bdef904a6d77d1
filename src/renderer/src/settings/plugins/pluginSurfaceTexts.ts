/*
 * Holds the words for a plugin's place in the settings while the plugin is not active, and for
 * enabling it from there. Each such state has a label, a compact label and a description. Both
 * languages share one interface, so a text missing in either does not compile. Callers pick the
 * language first, then the kind of text, then the state.
 */
import type { Language } from '../../../../shared/values.ts';
import type { PluginSurfaceState } from './surfaces.ts';

/**
 * 'active' has no text, so callers must rule it out before they look one up. A new surface state
 * needs its three texts in both languages.
 */
type StateTexts = Readonly<Record<Exclude<PluginSurfaceState, 'active'>, string>>;

interface PluginSurfaceTexts {
  stateLabel: StateTexts;
  /**
   * The same states in fewer words: "Checking" instead of "Checking the plugin".
   */
  compactStateLabel: StateTexts;
  /**
   * For 'loading' and 'changing' these promise that the place updates by itself, so whoever shows
   * them must keep following the state.
   */
  stateDescription: StateTexts;
  /**
   * The name is inserted as it is, so it must already be in the user's language.
   */
  enable: (name: string) => string;
  enabling: string;
  openPluginCenter: string;
  enableSuccess: (name: string) => string;
  /**
   * Names neither plugin nor reason, and sends the user to the plugin center for the cause.
   */
  enableFailed: string;
}

const zh: PluginSurfaceTexts = {
  stateLabel: {
    loading: '正在检查插件状态',
    unavailable: '插件状态不可用',
    missing: '插件未安装',
    disabled: '插件未启用',
    changing: '插件正在切换',
    failed: '插件运行出错',
    incompatible: '插件与当前版本不兼容',
    inactive: '插件未运行',
  },
  compactStateLabel: {
    loading: '检查中',
    unavailable: '不可用',
    missing: '未安装',
    disabled: '未启用',
    changing: '切换中',
    failed: '出错',
    incompatible: '不兼容',
    inactive: '未运行',
  },
  stateDescription: {
    loading: '马上就好，确认后这里会显示对应的设置。',
    unavailable: '暂时读不到这个插件的状态，可以到插件中心重新读取。',
    missing: '到插件中心安装并启用后，就能在这里设置。',
    disabled: '启用后就能在这里设置；之前保存的内容都还在。',
    changing: '稍等片刻，完成后这里会自动更新。',
    failed: '这个功能暂时停下了，可以到插件中心查看原因。',
    incompatible: '更新应用或插件后，这个功能才能使用。',
    inactive: '这个功能目前没有运行，可以到插件中心查看。',
  },
  // Chinese puts no space between verb and name: enable('提醒') gives "启用提醒".
  enable: (name) => `启用${name}`,
  enabling: '正在启用…',
  openPluginCenter: '前往插件中心',
  enableSuccess: (name) => `${name}已启用`,
  enableFailed: '没能启用，请到插件中心查看原因',
};

const en: PluginSurfaceTexts = {
  stateLabel: {
    loading: 'Checking the plugin',
    unavailable: 'Plugin status unavailable',
    missing: 'Plugin not installed',
    disabled: 'Plugin not enabled',
    changing: 'Plugin is changing',
    failed: 'Plugin ran into a problem',
    incompatible: 'Plugin does not fit this version',
    inactive: 'Plugin not running',
  },
  compactStateLabel: {
    loading: 'Checking',
    unavailable: 'Unavailable',
    missing: 'Not installed',
    disabled: 'Not enabled',
    changing: 'Changing',
    failed: 'Problem',
    incompatible: 'Incompatible',
    inactive: 'Not running',
  },
  stateDescription: {
    loading: 'Just a moment. Its settings appear here as soon as this is done.',
    unavailable: 'The state of this plugin cannot be read right now. You can try again in the plugin center.',
    missing: 'Install and enable it in the plugin center to find its settings here.',
    disabled: 'Enable it to change its settings here. Everything you saved is still there.',
    changing: 'Just a moment. This updates by itself when it is done.',
    failed: 'This feature has stopped for now. The plugin center shows why.',
    incompatible: 'This feature works again after an update of the app or the plugin.',
    inactive: 'This feature is not running at the moment. The plugin center shows more.',
  },
  // The name keeps its own capitals: enable('Reminders') gives "Enable Reminders".
  enable: (name) => `Enable ${name}`,
  enabling: 'Enabling…',
  openPluginCenter: 'Open Plugin Center',
  enableSuccess: (name) => `${name} enabled`,
  enableFailed: 'Could not be enabled. The plugin center shows why.',
};

export const pluginSurfaceTexts: Readonly<Record<Language, PluginSurfaceTexts>> = { zh, en };
