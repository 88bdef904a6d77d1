/*
 * Supplies the wording of the settings frame: loading and error texts, the sidebar groups, and a
 * label and description for each tab. The keys under `tabs` and `tabGroups` match the ids in
 * `tabs.ts`, so renaming an id there means renaming it here in both languages. One description
 * depends on the configured contacts; the rest are fixed.
 */
import { contacts } from '../../../../shared/support.ts';
import type { Language } from '../../../../shared/values.ts';

/**
 * True as soon as one contact is filled in. It is worked out once at load and used by both
 * languages, so that the support tab does not promise contacts when there are none: with all of
 * them empty, the English text is "View diagnostic logs and manage updates."
 */
const hasContacts = Object.values(contacts).some(Boolean);

/**
 * Ids and labels can differ: 'agents' is shown as the plugin center and 'experiments' as the
 * WeChat chat. Going by the label when looking for a tab in the code leads astray.
 */
const zh = {
  loading: '加载中…',
  retry: '重试',
  genericError: '操作失败，请重试',
  brandSubtitle: '设置中心',
  tabsAriaLabel: '设置分类',
  tabGroups: { everyday: '日常使用', advanced: '高级功能', support: '支持' },
  tabs: {
    pet: { label: '宠物', description: '切换角色，并管理名字、趣味互动和操作条。' },
    preferences: {
      label: '偏好',
      description: '管理应用启动、桌面收纳、休息屏、快捷键和界面语言。',
    },
    routines: { label: '日常提醒', description: '管理固定时段出现的本地日常提醒。' },
    reminders: { label: '我的提醒', description: '查看和管理你通过对话创建的个人提醒。' },
    models: { label: '模型服务', description: '可选高级功能：配置自由对话使用的模型厂商、模型和 API Key。' },
    agents: { label: '插件中心', description: '管理内置功能、Agent 联动、原生宠物，以及后续逐步开放的应用插件。' },
    history: { label: '聊天与历史', description: '管理本机聊天记录、临时会话和隐私选项。' },
    experiments: { label: '微信宠聊', description: '把这台电脑上的宠物连接到微信，继续使用当前模型与角色人格聊天。' },
    support: {
      label: '关于与支持',
      description: hasContacts ? '联系客服、查看诊断日志和管理应用更新。' : '查看诊断日志和管理应用更新。',
    },
  },
};

/**
 * `hasContacts` picks between two whole sentences instead of adding a fragment, so each language
 * keeps its own punctuation and word order.
 */
const en: typeof zh = {
  loading: 'Loading…',
  retry: 'Try again',
  genericError: 'Something went wrong, please try again',
  brandSubtitle: 'Settings',
  tabsAriaLabel: 'Settings sections',
  tabGroups: { everyday: 'Everyday', advanced: 'Advanced', support: 'Support' },
  tabs: {
    pet: { label: 'Pet', description: 'Switch characters and manage names, playful interactions, and the action bar.' },
    preferences: {
      label: 'Preferences',
      description: 'Manage app startup, Desktop filing, the rest screen, shortcuts, and language.',
    },
    routines: { label: 'Daily Check-ins', description: 'Manage local daily reminders shown at set times.' },
    reminders: { label: 'My Reminders', description: 'View and manage personal reminders created through chat.' },
    models: {
      label: 'Model Service',
      description: 'Optional advanced feature: configure the provider, model, and API key used for open-ended chat.',
    },
    agents: {
      label: 'Plugin Center',
      description: 'Manage built-in features, Agent linking, native pets, and app plugins added over time.',
    },
    history: {
      label: 'Chat & History',
      description: 'Manage local chat history, temporary sessions, and privacy choices.',
    },
    experiments: {
      label: 'WeChat Chat',
      description: 'Connect the pet on this computer to WeChat and keep chatting with its active model and persona.',
    },
    support: {
      label: 'About & Support',
      description: hasContacts
        ? 'Contact support, view diagnostic logs, and manage updates.'
        : 'View diagnostic logs and manage updates.',
    },
  },
};

/**
 * The type of `zh` has plain strings, not literals, which is why `en` may hold other words under
 * the same keys.
 */
export const shellTexts: Readonly<Record<Language, typeof zh>> = { zh, en };
