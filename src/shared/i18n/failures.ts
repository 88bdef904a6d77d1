import type { Language } from '../values.ts';

interface Failure {
  /** The message that main throws and logs. Pages find the translation by it. */
  said: string;
  en: string;
  /** Replaces `said` for users, where that is too technical. */
  zh?: string;
}

/** Errors of calls to main. */
export const failures = {
  invalidArguments: {
    said: 'IPC 参数不合法',
    zh: '输入的内容不符合要求，请检查后重试',
    en: 'What was entered is not accepted. Please check it and try again.',
  },
  noSecretStore: {
    said: '系统安全存储不可用，无法安全保存 API Key',
    en: 'The secure storage of this system is unavailable, so the API key cannot be saved safely',
  },
  settingsNotSaved: {
    said: '保存配置失败，请检查磁盘空间和目录权限',
    en: 'Could not save the settings. Check your disk space and folder permissions.',
  },
  updateNotDownloaded: { said: '更新尚未下载完成', en: 'The update has not finished downloading' },
} satisfies Record<string, Failure>;

const notRunning: Failure = { said: '此功能未运行', en: 'This feature is not running' };

/** Errors of features that are off or have failed, by their name in main. */
export const featureFailures = {
  conversation: { said: '对话中心运行时不可用', en: 'The conversation center is not running' },
  desktopArchive: { said: '桌面收纳运行时不可用', en: 'The desktop inbox is not running' },
  interactionPacks: { said: '趣味互动运行时不可用', en: 'Playful interactions are not running' },
  restScreen: { said: '陪伴休息屏运行时不可用', en: 'The companion rest screen is not running' },
  proactiveCompanion: { said: '主动陪伴运行时不可用', en: 'The companion lines are not running' },
  personalReminders: { said: '个人提醒运行时不可用', en: 'Reminders are not running' },
  wechat: { said: '微信实验运行时不可用', en: 'The WeChat channel is not running' },
  nativePet: notRunning,
  agentRuntime: notRunning,
  applicationRuntime: notRunning,
  plugins: notRunning,
} satisfies Record<string, Failure>;

const known = new Map<string, Failure>(
  [...Object.values(failures), ...Object.values(featureFailures)].map((failure) => [failure.said, failure]),
);

export const isKnownFailure = (message: string): boolean => known.has(message);

/** Translates the message of an error from main. Unknown messages stay as they are. */
export const failureText = (message: string, language: Language): string => known.get(message)?.[language] ?? message;
