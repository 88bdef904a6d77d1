/*
 * Supplies the wording for the daily check-ins page in both languages, including the switch label
 * while saving and the messages after it.
 */
import type { Language } from '../../../../shared/values.ts';

/**
 * The hours, the half-hour interval and the limits of 30 and 90 minutes are typed into the
 * sentences. The page computes the listed times from shared data, but these figures do not follow
 * it and need editing by hand, here and in `en`.
 */
const zh = {
  heading: '日常提醒',
  intro: '到点只显示本地气泡，不会调用模型。你直接回复后，模型才会看到这一次问候并自然接着聊。',
  switchEnable: '启用',
  switchSaving: '保存中…',
  enabledFlash: '已开启日常提醒',
  disabledFlash: '已关闭日常提醒',
  saveFailed: '保存日常提醒设置失败，请重试',
  summary: '每天 08:00–23:00，每半小时检查一次；只有你已经超过 30 分钟没有发起对话时才会出现。',
  footnote: '问候 90 分钟内有效；未回复、点击“知道啦”或出现下一次问候后，不会进入模型上下文。',
};

const en: typeof zh = {
  heading: 'Daily Check-ins',
  intro:
    'At the set time you just see a local bubble — no model call. Once you reply, the model sees that one greeting and picks up naturally.',
  switchEnable: 'Enable',
  switchSaving: 'Saving…',
  enabledFlash: 'Daily check-ins enabled',
  disabledFlash: 'Daily check-ins disabled',
  saveFailed: 'Failed to save the daily check-in setting, please try again',
  summary:
    'Every day 08:00–23:00, checked every half hour; only appears when you have not started a chat for over 30 minutes.',
  footnote:
    'A greeting is valid for 90 minutes. Without a reply, after a click on "Got it" or once the next greeting has come, it never enters the model\'s context.',
};

export const routineTexts: Readonly<Record<Language, typeof zh>> = { zh, en };
