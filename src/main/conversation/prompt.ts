/*
 * Puts the system message in front of a conversation window that has already been chosen. The
 * system text grows from the persona and the name by appending blocks for help, a proactive remark
 * and the channel, each as far as it applies. The functions share no state, and the window is
 * passed on unchanged.
 */
import type { ConversationSource } from '../../shared/conversation.ts';
import type { Language } from '../../shared/values.ts';
import { appendHelpCard } from './helpCards.ts';
import type { ProviderMessage } from './providerStream.ts';

/** Who the pet is at the moment of a request. */
export interface Character {
  persona: string;
  name: string;
  language: Language;
}

/**
 * Placed right after the persona and worded to overrule any other name that the persona mentions.
 */
const nameBinding = (name: string) =>
  `【名字】你叫「${name}」。这是你唯一的名字；即使上文出现其他名字，也一律以此为准，只用「${name}」自称。`;

/** What the pet said of its own accord and the user now replies to. */
function appendProactiveContext(system: string, answered: { text: string } | null): string {
  // Without a remark to answer, the text passes through unchanged and no empty block appears.
  if (!answered) return system;
  const block = [
    '【刚刚的主动互动】',
    `你刚刚主动对用户说：“${answered.text}”`,
    '用户现在是在回应这句主动问候。请自然承接这段互动，不要声称是用户先发起，也不要提及内部上下文。',
  ];
  return `${system}\n\n${block.join('\n')}`;
}

/**
 * Tells the model what it cannot do on this channel; it is an instruction and does not itself
 * block an action.
 */
const weChatChannelInstructions = {
  zh: [
    '【当前通道：微信私聊】',
    '本通道只用于对话，不能创建、修改或确认个人提醒，不能更改设置，也不能执行文件、Shell、浏览器、窗口或其他桌面操作。',
    '遇到此类请求时，必须明确说明微信通道无法完成，并引导用户回到桌面端操作；不得声称已经执行。',
    '只回复一条适合手机阅读的纯文字，不使用 Markdown 表格，尽量控制在 1500 个字符以内。',
  ].join('\n'),
  en: [
    '[Current channel: WeChat private chat]',
    'This channel is for conversation only. It cannot create, edit, or confirm personal reminders; change settings; or perform file, shell, browser, window, or other desktop actions.',
    'For those requests, clearly say that the WeChat channel cannot complete the action and direct the user back to the desktop app. Never claim that an action was completed.',
    'Return one mobile-friendly plain-text reply, do not use Markdown tables, and aim for at most 1,500 characters.',
  ].join('\n'),
};

/** The whole prompt: who the pet is and what it must know, then the conversation. */
export function buildProviderMessages(
  { persona, name, language }: Character,
  window: readonly ProviderMessage[],
  answered: { text: string } | null = null,
  source: ConversationSource = 'desktop',
): ProviderMessage[] {
  // The newest user message decides about the help card, even if other messages follow it in the
  // window.
  const question = window.findLast(({ role }) => role === 'user')?.content ?? '';
  let system = `${persona}\n\n${nameBinding(name)}`;
  system = appendHelpCard(system, question, language);
  system = appendProactiveContext(system, answered);
  // Comes last, so the limits of the channel stand after everything else in the system text.
  if (source === 'wechat') system += `\n\n${weChatChannelInstructions[language]}`;
  // Builds a new array, so the caller's window does not gain a system message.
  return [{ role: 'system', content: system }, ...window];
}
