/** Texts of tray, menus, window titles and warnings. */

import type { Language } from '../values.ts';

/**
 * The Chinese table is the model for the English one: its type becomes AppTexts, so a new text
 * starts here. An entry is a string, or a function where a value goes into the sentence. Do not
 * add `as const`: the texts would become literal types, and the English table could no longer hold
 * different words.
 */
const zh = {
  // Adds the v itself, so pass the bare number: '1.2.0' gives 'Vantrel Pal v1.2.0'.
  trayVersion: (version: string) => `Vantrel Pal v${version}`,
  trayToggle: '显示 / 隐藏宠物',
  trayRestScreen: '陪伴休息屏',
  trayCheckUpdate: '检查更新…',
  trayConversation: '对话中心…',
  traySettings: '设置…',
  trayQuit: '退出',
  trayTooltip: '梵特尔 · Vantrel Pal',
  settingsWindowTitle: '梵特尔 · 设置',
  conversationWindowTitle: '梵特尔 · 对话中心',
  petMenuConversation: '打开对话中心…',
  petMenuSettings: '设置…',
  petMenuReload: '重新加载宠物',
  petMenuHide: '隐藏宠物',
  petMenuQuit: '退出',
  petComesBack: '想让它回来，再启动一次 Vantrel Pal 就好。',
  actionCancel: '取消',
  actionHide: '隐藏',
  deleteConversationTitle: '删除这段对话？',
  // The title goes in as it stands between the quotes, neither shortened nor escaped, so a very
  // long title makes an equally long message.
  deleteConversationMessage: (title: string) =>
    `“${title}”将从 Vantrel Pal 的本地历史中删除，且无法由应用恢复。系统快照或外部备份可能仍保留副本。`,
  deleteConversationConfirm: '删除对话',
  clearHistoryTitle: '清空全部聊天记录？',
  clearHistoryMessage:
    '所有本地聊天记录和现有加密密钥都将删除，且无法由 Vantrel Pal 恢复。启用状态保持不变，并会创建全新的空加密存储。',
  clearHistoryConfirm: '清空全部',
  exportConversationTitle: '导出可读明文？',
  exportConversationMessage: '导出的 Markdown 文件不再受 Vantrel Pal 本地聊天加密保护。请只保存到你信任的位置。',
  exportConversationConfirm: '选择保存位置',
  temporaryFallbackTitle: '改用本次临时聊天？',
  temporaryFallbackMessage: '已保存的加密历史不会被删除或覆盖。本次运行的新聊天只保存在内存中，退出应用后无法恢复。',
  temporaryFallbackConfirm: '改用临时聊天',
  disableHistoryTitle: '停止保存新的聊天记录？',
  disableHistoryMessage:
    '已保存的加密历史仍留在本机，可以查看、导出和删除，但重新启用前不能继续这些旧会话。新的聊天只保留到本次应用退出。',
  disableHistoryConfirm: '停止保存',
  disableAndClearHistoryTitle: '停止保存并清空全部？',
  disableAndClearHistoryMessage:
    '所有本地聊天记录和加密密钥都将删除，且无法由 Vantrel Pal 恢复。以后新的聊天只保留到本次应用退出。系统快照或外部备份可能仍保留副本。',
  disableAndClearHistoryConfirm: '停止保存并清空',
  clearAllHistoryTitle: '清空本机全部聊天记录？',
  clearAllHistoryMessage:
    '本次运行的临时聊天、旧加密历史和加密密钥都将删除，且无法由 Vantrel Pal 恢复。系统快照或外部备份可能仍保留副本。',
  clearAllHistoryConfirm: '清空全部',
  resetLegacyPersonaTitle: '恢复应用托管角色？',
  resetLegacyPersonaMessage:
    '旧版自定义角色设置将被替换，Vantrel Pal 之后会使用当前所选角色的应用托管人格。应用无法恢复被替换的自定义内容。',
  resetLegacyPersonaConfirm: '恢复托管角色',
};

/**
 * Taken from the table, so keys and parameters never have to be declared twice. Renaming a key in
 * zh makes en fail to compile until it follows.
 */
export type AppTexts = typeof zh;

/**
 * The annotation rejects missing keys and, since this is an object literal, extra ones. It cannot
 * compare meanings. Several texts promise what is deleted and what stays: clearHistoryMessage says
 * that saving stays enabled, disableAndClearHistoryMessage that new chats last only until the app
 * exits. When such a promise changes, change it in both tables by hand.
 */
const en: AppTexts = {
  // Reads the same as in zh but has to be repeated, because no table falls back to the other.
  trayVersion: (version: string) => `Vantrel Pal v${version}`,
  trayToggle: 'Show / Hide Pet',
  trayRestScreen: 'Companion Rest Screen',
  trayCheckUpdate: 'Check for Updates…',
  trayConversation: 'Conversation Center…',
  traySettings: 'Settings…',
  trayQuit: 'Quit',
  trayTooltip: 'Vantrel Pal',
  settingsWindowTitle: 'Vantrel Pal · Settings',
  conversationWindowTitle: 'Vantrel Pal · Conversation Center',
  petMenuConversation: 'Open Conversation Center…',
  petMenuSettings: 'Settings…',
  petMenuReload: 'Reload Pet',
  petMenuHide: 'Hide Pet',
  petMenuQuit: 'Quit',
  petComesBack: 'To bring the pet back, start Vantrel Pal again.',
  actionCancel: 'Cancel',
  actionHide: 'Hide',
  deleteConversationTitle: 'Delete this conversation?',
  // The compiler accepts a function with fewer parameters than its model, so a translation that
  // forgot the title would go unnoticed. 'Trip' gives a sentence that begins with “Trip” in
  // quotes.
  deleteConversationMessage: (title: string) =>
    `“${title}” will be removed from Vantrel Pal local history and cannot be recovered by the app. System snapshots or external backups may still retain copies.`,
  deleteConversationConfirm: 'Delete conversation',
  clearHistoryTitle: 'Clear all chat history?',
  clearHistoryMessage:
    'All local chat history and the current encryption key will be removed and cannot be recovered by Vantrel Pal. Saving stays enabled with a fresh empty encrypted store.',
  clearHistoryConfirm: 'Clear all',
  exportConversationTitle: 'Export readable plaintext?',
  exportConversationMessage:
    'The exported Markdown file is no longer protected by Vantrel Pal local chat encryption. Save it only to a location you trust.',
  exportConversationConfirm: 'Choose save location',
  temporaryFallbackTitle: 'Use a temporary chat for this session?',
  temporaryFallbackMessage:
    'Saved encrypted history will not be deleted or overwritten. New chats in this session stay only in memory and cannot be recovered after the app exits.',
  temporaryFallbackConfirm: 'Use temporary chat',
  disableHistoryTitle: 'Stop saving new chat history?',
  disableHistoryMessage:
    'Saved encrypted history stays on this device and remains available to view, export, or delete, but old conversations cannot continue until saving is re-enabled. New chats last only until the app exits.',
  disableHistoryConfirm: 'Stop saving',
  disableAndClearHistoryTitle: 'Stop saving and clear everything?',
  disableAndClearHistoryMessage:
    'All local chat history and encryption keys will be removed and cannot be recovered by Vantrel Pal. New chats will last only until the app exits. System snapshots or external backups may still retain copies.',
  disableAndClearHistoryConfirm: 'Stop saving & clear',
  clearAllHistoryTitle: 'Clear all local chats?',
  clearAllHistoryMessage:
    'Temporary chats from this session, older encrypted history, and encryption keys will be removed and cannot be recovered by Vantrel Pal. System snapshots or external backups may still retain copies.',
  clearAllHistoryConfirm: 'Clear all',
  resetLegacyPersonaTitle: 'Restore the managed character?',
  resetLegacyPersonaMessage:
    "The legacy custom character setting will be replaced. Vantrel Pal will then use the selected character's app-managed persona, and the previous custom text cannot be restored by the app.",
  resetLegacyPersonaConfirm: 'Restore managed character',
};

/**
 * Callers pick a table by language and then read the text: trayQuit is '退出' under zh and 'Quit'
 * under en. A language added to the Language union fails to compile here until it has a table.
 * Readonly protects only the two entries; the texts inside are shared objects that must not be
 * written to.
 */
export const appTexts: Readonly<Record<Language, AppTexts>> = { zh, en };
