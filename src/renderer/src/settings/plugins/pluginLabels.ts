/*
 * Translates the values that describe a plugin into words for the user, in each supported
 * language. States, privacy levels and permissions have their own tables here, while button labels
 * and implementation texts are picked from pluginCenterTexts. The tables are typed by the shared
 * value types, so a value added there does not compile until it has its texts here. The functions
 * only look things up and keep no state.
 */
import type {
  DistributionOperation,
  PluginCenterItem,
  PluginInstallation,
  PluginLifecycleState,
  PluginPermission,
  PluginPrivacyLevel,
} from '../../../../shared/plugins.ts';
import type { Language } from '../../../../shared/values.ts';
import { pluginCenterTexts } from './pluginCenterTexts.ts';

/**
 * Looked up by value first and by language second.
 */
type Labels<Value extends string> = Readonly<Record<Value, Readonly<Record<Language, string>>>>;

/**
 * What the plugin host reports, which is separate from the installation below: 'active' reads
 * "Framework active" here and "Installed · enabled" there.
 */
const lifecycleStates: Labels<PluginLifecycleState> = {
  registered: { zh: '已登记', en: 'Registered' },
  activating: { zh: '正在激活', en: 'Activating' },
  active: { zh: '框架已激活', en: 'Framework active' },
  pausing: { zh: '正在暂停', en: 'Pausing' },
  paused: { zh: '框架已暂停', en: 'Framework paused' },
  deactivating: { zh: '正在停用', en: 'Deactivating' },
  inactive: { zh: '框架未激活', en: 'Framework inactive' },
  failed: { zh: '框架异常', en: 'Framework failed' },
  disabled: { zh: '安全模式停用', en: 'Disabled in safe mode' },
  incompatible: { zh: '不兼容', en: 'Incompatible' },
};

/**
 * Describes the files and the switch of a catalog plugin. A plugin can be 'active' here while its
 * lifecycle is 'failed', so one text cannot stand in for the other.
 */
const installationStates: Labels<PluginInstallation['state']> = {
  bundled: { zh: '随应用提供', en: 'Bundled with the app' },
  'not-installed': { zh: '未安装', en: 'Not installed' },
  downloading: { zh: '正在下载', en: 'Downloading' },
  'installed-disabled': { zh: '已安装 · 未启用', en: 'Installed · not enabled' },
  active: { zh: '已安装 · 已启用', en: 'Installed · enabled' },
  'update-available': { zh: '有新版本', en: 'Update available' },
  failed: { zh: '上次操作失败', en: 'Last operation failed' },
  damaged: { zh: '文件已损坏', en: 'Files damaged' },
  starting: { zh: '正在启动', en: 'Starting' },
  unavailable: { zh: '暂不可用', en: 'Unavailable' },
};

/**
 * Says how much a plugin gets to see; what it may do is listed under the permissions.
 */
const privacyLevels: Labels<PluginPrivacyLevel> = {
  'local-only': { zh: '仅本机', en: 'Local only' },
  'metadata-only': { zh: '仅元数据', en: 'Metadata only' },
  'content-access': { zh: '可访问功能内容', en: 'Feature content access' },
};

/**
 * Exported as a table, so the caller picks the language: permissionLabels['asset.read'].en is
 * "Read bundled assets".
 */
export const permissionLabels: Labels<PluginPermission> = {
  'agent-runtime.control': { zh: '管理 Agent 接入', en: 'Manage Agent integration' },
  'asset.read': { zh: '读取内置资源', en: 'Read bundled assets' },
  'conversation.bridge': { zh: '连接本机对话', en: 'Bridge local conversation' },
  'desktop.files': { zh: '整理桌面文件', en: 'Manage Desktop files' },
  'diagnostics.open': { zh: '打开诊断目录', en: 'Open diagnostics' },
  'external-link.open': { zh: '打开外部链接', en: 'Open external links' },
  'filesystem.user-selected': { zh: '读写用户选择的文件', en: 'Access user-selected files' },
  'global-shortcut': { zh: '注册全局快捷键', en: 'Register global shortcut' },
  'host-config.write': { zh: '写入已授权宿主配置', en: 'Write granted host configuration' },
  'ipc.authorized': { zh: '调用受限本机接口', en: 'Use authorized local IPC' },
  'local-bridge': { zh: '使用本机桥接', en: 'Use local bridge' },
  'model.invoke': { zh: '调用用户配置的模型', en: 'Call the configured model' },
  'native-pet.control': { zh: '管理 Codex 原生宠物', en: 'Manage Codex native pets' },
  'network.declared-origin': { zh: '访问已授权网络来源', en: 'Access granted network origins' },
  'notification.deliver': { zh: '发送系统通知', en: 'Deliver system notifications' },
  'pointer.observe': { zh: '处理桌宠指针手势', en: 'Handle pet pointer gestures' },
  'power-events': { zh: '监听休眠和解锁', en: 'Observe sleep and unlock events' },
  'process.launch': { zh: '打开已授权应用', en: 'Launch granted applications' },
  'safe-storage': { zh: '使用系统安全存储', en: 'Use system secure storage' },
  'screen.read': { zh: '读取显示器几何', en: 'Read display geometry' },
  'settings.contribute': { zh: '在设置中显示入口', en: 'Contribute settings UI' },
  'storage.namespaced': { zh: '使用隔离插件存储', en: 'Use namespaced plugin storage' },
  'user-export': { zh: '导出到用户选择的位置', en: 'Export to a user-selected location' },
  'window.manage': { zh: '管理本应用窗口', en: 'Manage app windows' },
};

/**
 * The lookup has no fallback: a state outside the type would throw here. For 'disabled' the
 * English text is "Disabled in safe mode".
 */
export const lifecycleStateText = (state: PluginLifecycleState, language: Language): string =>
  lifecycleStates[state][language];

/**
 * For 'installed-disabled' this gives "Installed · not enabled" in English.
 */
export const installationStateText = (state: PluginInstallation['state'], language: Language): string =>
  installationStates[state][language];

export const privacyLevelText = (level: PluginPrivacyLevel, language: Language): string =>
  privacyLevels[level][language];

/** Button labels of a plugin from the catalog. */
export function distributionLabels(
  { state, canDisable }: PluginInstallation,
  language: Language,
): Record<DistributionOperation, string> {
  // The spread supplies the labels that do not depend on the state, such as update and rollback.
  // The two entries after it must stay after it, or the general texts would overwrite them. The
  // spread also carries texts that are no operations; the return type hides those from callers.
  const texts = pluginCenterTexts[language];
  return {
    ...texts,
    install: state === 'damaged' ? texts.reinstall : texts.install,
    // A plugin that can be both enabled and disabled is on but not running.
    enable: canDisable ? texts.restart : texts.enable,
  };
}

/**
 * `as const` keeps the exact key names, which lets the compiler check the key with "Detail" added
 * to it in pluginImplementationText. `satisfies` demands an entry for each implementation.
 */
const implementations = {
  'plugin-host': 'pluginHost',
  'system-foundation': 'systemFoundation',
  'aggregate-shell': 'aggregateShell',
  legacy: 'legacy',
} as const satisfies Record<PluginCenterItem['implementation'], string>;

/**
 * Each key needs two entries in pluginCenterTexts: 'plugin-host' takes its label from pluginHost
 * and its detail from pluginHostDetail.
 */
export function pluginImplementationText({ implementation }: PluginCenterItem, language: Language) {
  const key = implementations[implementation];
  const texts = pluginCenterTexts[language];
  return { label: texts[key], detail: texts[`${key}Detail`] };
}
