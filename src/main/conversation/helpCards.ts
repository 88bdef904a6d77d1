/*
 * Adds a help text to the system prompt when the user's question is about using the app. The
 * question is matched to a topic, the topic and the interface language select a card, and the card
 * is set into a frame that tells the model how to use it. At most one card is added, and a
 * question without a topic leaves the prompt as it was. The cards are fixed texts built when the
 * module loads; nothing is looked up while answering.
 */
import { contacts } from '../../shared/support.ts';
import type { Language } from '../../shared/values.ts';
import { detectHelpTopic, type HelpTopicId } from './helpTopics.ts';

/** Part of the prompt. Raise it when the text of a card changes. */
const helpCardVersion = 5;

/**
 * The title ends up on the topic line, the content on a line of its own below it. Both are read by
 * the model and not shown as they stand, so they have to hold every fact that the answer may need.
 */
interface HelpCard {
  title: string;
  content: string;
}

/**
 * The parts that all cards of a language share. The header carries the version, so raising it from
 * 5 to 6 changes the prompt of every card. Each topicLabel brings its own separator, a full-width
 * colon in Chinese and a colon with a space in English, because the title is appended to it
 * directly. The instruction confines the answer to the card and keeps the card itself out of the
 * reply.
 */
const helpCardFrame = {
  zh: {
    header: `【Vantrel Pal 官方使用帮助 · v${helpCardVersion}】`,
    topicLabel: '主题：',
    instruction: '请只结合这张帮助卡回答用户当前的问题；回答简洁、可操作，不要提及内部帮助卡或编造未提供的产品能力。',
  },
  en: {
    header: `[Vantrel Pal Official Help · v${helpCardVersion}]`,
    topicLabel: 'Topic: ',
    instruction:
      "Answer the user's current question using only this help card; be concise and actionable, do not mention this internal help card, and do not invent product capabilities that are not provided.",
  },
};

/**
 * The nested Record types demand a card in both languages for each topic, so a new topic id does
 * not compile until both are written. The cards state menu paths, times and limits as facts, and
 * the model is told to rely on them alone. When such behaviour changes in the app, the Chinese and
 * the English text must change together. The support card is the only one with two wordings: if
 * contacts.support is set, its email address goes into the text, otherwise the card says that
 * there is no human support yet. That choice is made once, when the module loads.
 */
const helpCardTexts: Readonly<Record<HelpTopicId, Record<Language, HelpCard>>> = {
  'getting-started': {
    zh: {
      title: '开始使用 Vantrel Pal',
      content:
        '宠物互动、点按回应、主动陪伴、日常提醒和个人提醒不需要模型，打开应用就能用。名字和操作条在“设置中心 → 日常使用 → 宠物”，语言和开机自启在“设置中心 → 日常使用 → 偏好”。想自由聊天，先在“设置中心 → 高级功能 → 模型服务”配置并启用一个模型。',
    },
    en: {
      title: 'Getting Started with Vantrel Pal',
      content:
        'Interacting with the pet, its replies to taps, proactive companionship, daily check-ins and personal reminders all work without a model. The name and the action bar are under Settings → Everyday → Pet; language and launch at login are under Settings → Everyday → Preferences. To chat freely, first set up a model under Settings → Advanced → Model Service.',
    },
  },
  'pet-interaction': {
    zh: {
      title: '桌宠交互',
      content:
        '按住桌宠拖动，就能移动它的窗口。在输入框里写下问题，按回车或点发送按钮即可提问；正在生成回答时，可以点“停止”。输入框的关闭图标只收起输入框。右键点桌宠选择“隐藏宠物”，也只是把它藏起来：应用仍在系统托盘中运行，从托盘菜单可以再次显示它。',
    },
    en: {
      title: 'Interacting with the Pet',
      content:
        'Hold the pet and drag to move its window. Type a question and press Enter or the send button to ask it; while a reply is being generated you can press "Stop". The close icon of the input box only folds the box away. "Hide Pet" in the pet\'s right-click menu only hides the pet: the app keeps running in the system tray, and the tray menu brings the pet back.',
    },
  },
  'model-setup': {
    zh: {
      title: '配置并启用模型',
      content:
        '模型是可选的，只有自由聊天需要它。打开“设置中心 → 高级功能 → 模型服务”，选择厂商，确认 Base URL 和模型，粘贴 API Key，然后点“测试并启用”。测试会发送一次极小的真实请求；成功后，这家厂商就成为当前模型。',
    },
    en: {
      title: 'Configure and Enable a Model',
      content:
        'A model is optional; only free chat needs one. Open Settings → Advanced → Model Service, pick a provider, confirm the Base URL and the model, paste your API key and press "Test & Enable". The test sends one tiny real request; when it succeeds, that provider becomes the active one.',
    },
  },
  'api-key-security': {
    zh: {
      title: 'API Key 与隐私',
      content:
        'API Key 由系统的安全存储加密后保存在这台设备上。聊天内容从你的电脑直接发往你配置的模型 API，不经过我们的服务器。不要把 API Key、完整的配置文件或未经脱敏的日志发给任何人；建议在厂商控制台设置消费上限。',
    },
    en: {
      title: 'API Key & Privacy',
      content:
        "Your API key is stored on this device, encrypted by the system's secure storage. Chats go directly from your computer to the model API that you configured and never through our servers. Do not share your key, full configuration files or unredacted logs with anyone, and set a spending limit in your provider's console.",
    },
  },
  'conversation-history': {
    zh: {
      title: '对话中心与本地聊天记录',
      content:
        '聊天需要先启用模型。对话中心可以从桌宠的右键菜单、系统托盘或设置中心打开。第一次使用时，你选择把历史加密保存在本机，还是只保留到本次运行结束；之后可以在“设置中心 → 高级功能 → 聊天与历史”重新启用、停止保存，或停止保存并清空全部。没有启用模型时，旧的历史仍可查看、导出和删除。导出的 Markdown 文件是可以直接阅读的明文。',
    },
    en: {
      title: 'Conversation Center & Local Chat History',
      content:
        "Chatting needs an enabled model. The conversation center opens from the pet's context menu, the system tray or the settings. On first use you choose between history that is encrypted on this device and chats that last only for the current run; later you can re-enable saving, stop it, or stop it and clear everything under Settings → Advanced → Chat & History. Without a model, older history can still be viewed, exported and deleted. An exported Markdown file is readable plain text.",
    },
  },
  'pet-customization': {
    zh: {
      title: '修改名字、角色与启动偏好',
      content:
        '在“设置中心 → 日常使用 → 宠物”可以在绒绒团和莓果果之间切换，并给每个角色单独取名。界面语言和开机自动启动在“设置中心 → 日常使用 → 偏好”。角色人设由应用托管，提示词不会显示。如果这台设备还在使用旧版的自定义人设，宠物页会说明，确认后可以恢复为应用托管的角色。',
    },
    en: {
      title: 'Name, Character & Startup Preferences',
      content:
        'Under Settings → Everyday → Pet you can switch between Little Tuftling and Brindel and give each a name of its own. The interface language and launch at login are under Settings → Everyday → Preferences. Personas are managed by the app, and their prompts are never shown. If this device still uses a custom persona from an earlier version, the Pet page says so, and you can restore the managed one after confirming.',
    },
  },
  'personal-reminders': {
    zh: {
      title: '个人提醒',
      content:
        '直接对桌宠说，例如“30 分钟后提醒我起来活动”或“每天 18:30 提醒我下班”，再在卡片上确认。提醒内容加密保存在本机；应用运行时才能按时提醒。到点后可以完成、10 分钟后再提醒，每天重复的还可以取消以后的提醒。所有提醒都在“设置中心 → 日常使用 → 我的提醒”。系统通知默认不显示提醒内容，除非你在那里允许显示。',
    },
    en: {
      title: 'Personal Reminders',
      content:
        'Just type it to the pet, for example "remind me in 30 minutes to stretch" or "remind me every day at 18:30 to go home", and confirm it on the card. The text is stored encrypted on this device, and the app must be running to remind you on time. When a reminder is due you can mark it done, snooze it for 10 minutes, or cancel the rest of a daily one. All reminders are under Settings → Everyday → My Reminders. System notifications hide the text unless you switch the preview on there.',
    },
  },
  'daily-routines': {
    zh: {
      title: '日常提醒',
      content:
        '开关在“设置中心 → 日常使用 → 日常提醒”。每天 08:00 到 23:00，整点和半点各检查一次；只有你超过 30 分钟没有发起对话时才会出现问候。问候是本地气泡，不会调用模型；你在 90 分钟内回复时，只有这一次问候会作为临时上下文交给模型。这个开关不影响低频的主动陪伴。',
    },
    en: {
      title: 'Daily Check-ins',
      content:
        'The switch is under Settings → Everyday → Daily Check-ins. From 08:00 to 23:00 the app looks on every hour and half hour, and a check-in appears only when you have not started a chat for over 30 minutes. It is a local bubble that calls no model; if you reply within 90 minutes, only that one check-in is passed to the model as temporary context. The switch does not govern the low-frequency proactive companionship.',
    },
  },
  'updates-diagnostics': {
    zh: {
      title: '更新与诊断',
      content:
        '“设置中心 → 支持 → 关于与支持”会显示当前版本，也可以在那里检查更新、打开诊断日志所在的文件夹。反馈问题时，请写明操作步骤并附上脱敏后的日志，不要包含 API Key 或授权请求头。',
    },
    en: {
      title: 'Updates & Diagnostics',
      content:
        'Settings → Support → About & Support shows the current version, checks for updates and opens the folder with the diagnostic logs. When you report a problem, describe the steps and attach redacted logs, without API keys or authorization headers.',
    },
  },
  'customer-support': {
    zh: {
      title: '联系客服',
      content: contacts.support
        ? `“设置中心 → 支持 → 关于与支持”里有微信客服的二维码，也可以写邮件到 ${contacts.support.email}。请写明系统版本、应用版本和出现问题的步骤。不要发送 API Key 或任何密码。`
        : '目前还没有人工客服。“设置中心 → 支持 → 关于与支持”可以检查更新、打开诊断日志，先从那里看看。不要把 API Key 或任何密码发给别人。',
    },
    en: {
      title: 'Contacting Support',
      content: contacts.support
        ? `Settings → Support → About & Support shows the QR code of our WeChat customer service; you can also write to ${contacts.support.email}. Include your system version, the app version and the steps that lead to the problem. Never send API keys or passwords.`
        : 'There is no human support yet. Settings → Support → About & Support checks for updates and opens the diagnostic logs, which is a good place to start. Never give API keys or passwords to anybody.',
    },
  },
};

/** Adds the card that answers the question, when there is one, in the language of the interface. */
export function appendHelpCard(system: string, question: string, language: Language): string {
  const block = buildHelpBlock(question, language);
  // The blank line keeps the card apart from the instructions before it.
  return block ? `${system}\n\n${block}` : system;
}

function buildHelpBlock(text: string, language: Language): string | undefined {
  const topic = detectHelpTopic(text);
  // There is no general card to fall back on. A remark such as "今天好累" matches no topic, and the
  // caller then returns the system prompt alone.
  if (!topic) return undefined;
  const { header, topicLabel, instruction } = helpCardFrame[language];
  // Cannot miss, because the types guarantee an entry for every topic and language.
  const { title, content } = helpCardTexts[topic][language];
  // Gives four parts on separate lines. For personal reminders in English the second one reads
  // "Topic: Personal Reminders". The instruction comes last, directly after the facts that it
  // refers to.
  return [header, topicLabel + title, content, instruction].join('\n');
}
