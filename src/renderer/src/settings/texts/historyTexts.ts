/*
 * Supplies the wording for the chat history settings in Chinese and English. The Chinese object
 * sets the shape and the English one is typed by it, so the compiler reports a key that is missing
 * or misspelled in either. Plain entries are fixed strings, while the two statistics are functions
 * that insert values prepared by the caller.
 */
import type { Language } from '../../../../shared/values.ts';

/**
 * The texts promise behavior: stopping keeps the old history, clearing removes it, starting with
 * the next message ends the temporary chat, and locked history can still be cleared. A change in
 * how history is stored has to be matched here and in `en`.
 */
const zh = {
  heading: '本地聊天记录',
  privacySummary:
    '启用后，标题和消息内容会由应用加密，保存在这台设备上。聊天仍直接发往你选择的模型厂商，绝不会上传到 Vantrel Pal 的服务器。',
  statusLabel: '当前状态',
  statusEncrypted: '本机加密保存',
  statusSession: '仅本次运行',
  statusLocked: '历史无法解锁',
  badgeEncrypted: '加密',
  badgeSession: '临时',
  badgeLocked: '锁定',
  // `count` is a string rather than a number, so a phrase such as `countUnknown` fits where no
  // figure is available.
  encryptedStats: (count: string, size: string) => `本机加密历史：${count} 段会话，文件占用 ${size}`,
  // Same arguments as `encryptedStats`, but for history that remains after saving was turned off;
  // `archiveDetail` describes that case.
  archiveStats: (count: string, size: string) => `旧加密历史：${count} 段会话，文件占用 ${size}`,
  countUnknown: '数量未知',
  encryptedDetail: '新聊天会写入本机加密历史，退出并重启后仍可恢复。',
  sessionDetail: '新聊天只保存在内存中，退出应用后无法恢复。',
  archiveDetail: '旧加密历史仍可查看、导出和删除；重新启用前不能继续旧会话。',
  archiveLockedDetail: '检测到旧加密文件，但当前无法读取。你仍可清空本机全部聊天记录，或重新启用后重试解锁。',
  enableButton: '启用本地加密历史',
  enableAndImportButton: '启用并保存本次临时对话',
  enableFreshButton: '从下一条消息开始保存',
  enableFreshHint: '如果从下一条消息开始保存，当前的临时对话会立刻结束，内容不会保留。',
  stopSavingButton: '停止保存',
  stopAndClearButton: '停止保存并清空全部',
  clearAllHistoryButton: '清空本机全部聊天记录',
  openCenterButton: '打开对话中心',
  saving: '处理中…',
  enabledFlash: '已启用本机加密历史',
  disabledFlash: '已停止保存；旧历史仍保留在本机',
  clearedFlash: '已停止保存并清空全部本地历史',
};

/**
 * The annotation demands the same keys and the same function parameters as `zh`, but not the same
 * sentence structure.
 */
const en: typeof zh = {
  heading: 'Local Chat History',
  privacySummary:
    "Once enabled, titles and message texts are stored on this device under the app's own encryption. Chats still go straight to the model provider you chose and are never uploaded to servers of Vantrel Pal.",
  statusLabel: 'Current status',
  statusEncrypted: 'Encrypted on this device',
  statusSession: 'This session only',
  statusLocked: 'History cannot be unlocked',
  badgeEncrypted: 'Encrypted',
  badgeSession: 'Session',
  badgeLocked: 'Locked',
  // With '3' and '1.2MB' this reads "Encrypted local history: 3 conversations · 1.2MB on disk".
  // The unit has to be part of `size`.
  encryptedStats: (count: string, size: string) => `Encrypted local history: ${count} conversations · ${size} on disk`,
  archiveStats: (count: string, size: string) => `Older encrypted history: ${count} conversations · ${size} on disk`,
  countUnknown: 'Count unavailable',
  encryptedDetail: 'New chats are written to encrypted local history and remain after restart.',
  sessionDetail: 'New chats stay only in memory and cannot be recovered after the app exits.',
  archiveDetail:
    'Older encrypted history remains available to view, export, or delete. Re-enable saving before continuing an old conversation.',
  archiveLockedDetail:
    'Older encrypted files were found but cannot be read right now. You can clear all local chats, or re-enable saving to retry unlocking.',
  enableButton: 'Enable encrypted local history',
  enableAndImportButton: 'Enable & save this temporary session',
  enableFreshButton: 'Save from the next message',
  enableFreshHint: 'If you save from the next message, the current temporary chats end right away and are not kept.',
  stopSavingButton: 'Stop saving',
  stopAndClearButton: 'Stop saving & clear all',
  clearAllHistoryButton: 'Clear all local chats',
  openCenterButton: 'Open Conversation Center',
  saving: 'Working…',
  enabledFlash: 'Encrypted local history enabled',
  disabledFlash: 'Saving stopped; older history remains on this device',
  clearedFlash: 'Saving stopped and all local history cleared',
};

/**
 * Typed by `Language`, so a language added there fails to compile until it has an entry here.
 */
export const historyTexts: Readonly<Record<Language, typeof zh>> = { zh, en };
