/** Which help card answers a question. */

export type HelpTopicId =
  | 'getting-started'
  | 'pet-interaction'
  | 'model-setup'
  | 'api-key-security'
  | 'conversation-history'
  | 'pet-customization'
  | 'personal-reminders'
  | 'daily-routines'
  | 'updates-diagnostics'
  | 'customer-support';

/*
 * Phrases are alternatives with gaps: "a|b ~8 c" is a or b, then c with at most 8 characters between them; "a ~ c" lets
 * c come anywhere later in the line.
 * In English a word counts whole, one with "*" by its beginning; "-" is a space, a hyphen or nothing.
 */

const chinese = (...phrases: string[]) => phrases.map((phrase) => toPattern(phrase, 'im', (piece) => piece));
/**
 * With the flag "s" a gap may run across line breaks, and without "m" the ^ means the start of the
 * whole text. The Chinese patterns have it the other way round and stay within one line. Both
 * ignore case.
 */
const english = (...phrases: string[]) => phrases.map((phrase) => toPattern(phrase, 'is', wholeWords));

/**
 * Turns a phrase into one regular expression. "a|b ~8 c" becomes (?:a|b).{0,8}(?:c), apart from
 * what `write` changes in the parts. "a ~ c" becomes ^(?:(?!(?:a)).)*(?:a).*(?:c).
 */
function toPattern(phrase: string, flags: string, write: (piece: string) => string): RegExp {
  // Splitting by a pattern with a group keeps the group in the result, so the odd entries are the
  // gap widths and the even ones the parts. "a|b ~8 c" gives "a|b", "8", "c". The brackets around
  // each part keep its "|" from splitting the whole pattern.
  const [first = '', ...rest] = phrase
    .split(/ ~(\d*) /)
    .map((part, index) => (index % 2 ? part : `(?:${write(part)})`));
  // Grows from left to right. In a phrase with several gaps, an open gap takes everything built so
  // far as its beginning.
  let pattern = first;
  for (let index = 0; index < rest.length; index += 2) {
    // An empty string means an open gap. "0" is a non-empty string and therefore true, so "~0"
    // would ask for parts that touch.
    const gap = rest[index];
    // Starts at the first match in the line, which leaves most room for the rest. Trying the later ones would only take
    // time.
    if (gap) pattern += `.{0,${gap}}`;
    else pattern = `^(?:(?!${pattern}).)*${pattern}.*`;
    pattern += rest[index + 1];
  }
  // Without the flag "g" the expression keeps no position between calls, so one object can serve
  // every question.
  return new RegExp(pattern, flags);
}

/**
 * The order of the steps matters. Word ends are marked first, because the later steps insert
 * letters, as in \s, that would be taken for words. The last step puts a word boundary at the
 * start and after every "|". "api-keys?|base url" becomes \bapi[\s-]?keys?\b|\bbase\b\s+url\b.
 * Brackets and "?" pass through as regular expression syntax. Phrases must be in lower case, since
 * only a-z is recognised as a word here.
 */
const wholeWords = (piece: string) =>
  piece
    .replace(/[a-z][a-z'?-]*\*?/g, (word) => (word.endsWith('*') ? word.slice(0, -1) : `${word}\\b`))
    .replaceAll('-', '[\\s-]?')
    .replaceAll("'", "['’]?")
    .replaceAll(' ', '\\s+')
    .replace(/^|(?<=\|)/g, '\\b');

/**
 * Has no brackets of its own, so it must fill a whole part between two gaps or be joined to other
 * alternatives there.
 */
const models = 'models?|providers?';
/**
 * Needs brackets where it stands inside a longer part, as in "how does (…) work"; otherwise its
 * "|" would cut that part in pieces.
 */
const thisApp = 'this app|the app|vantrel|the pet|this thing';

/** The first topic with a match wins. */
const helpTopicMatchers: readonly [topicId: HelpTopicId, patterns: readonly RegExp[]][] = [
  [
    'conversation-history',
    [
      ...chinese(
        '对话中心|聊天记录|对话历史|本地历史|停止保存',
        '导出|删除|清空|保存 ~8 对话|聊天',
        '对话|聊天 ~8 导出|删除|清空|保存在哪里',
      ),
      ...english(
        'conversation center|chat history|conversation history|local chat history',
        'enable*|disable*|stop*|clear*|delete*|export*|save*|store*|storage ~20 (local )?(chat|conversation) history',
        '(chat|conversation) history ~20 enable*|disable*|stop*|clear*|delete*|export*|save*|store*|storage',
      ),
    ],
  ],
  [
    'api-key-security',
    [
      ...chinese(
        'api key|密钥|key ~ 安全|加密|保存|泄露|删除|清除|发给|分享',
        '安全|加密|保存|泄露|删除|清除|发给|分享 ~ api key|密钥|key',
        '本地加密',
        '对话 ~ 隐私|服务器',
        '隐私 ~ 安全|数据|对话',
      ),
      ...english(
        'api-keys? ~40 safe*|secure*|security|encrypt*|store*|storage|leak*|delete*|remov*|clear*|share*|privacy|expose*',
        'safe*|secure*|security|encrypt*|leak*|delete*|remov*|clear*|expose* ~40 api-keys?',
        'credentials?|tokens?|secrets? ~30 safe*|secure*|encrypt*|leak*|delete*|remov*|clear*|steal*|expose*|stored',
        'where (is|are) (my )?(api-keys?|keys?) (stored|saved|kept)',
        'my (data|conversations?|chats?) (safe|private|secure)',
      ),
    ],
  ],
  [
    'customer-support',
    [
      ...chinese('客服微信|微信客服|人工客服', '客服|微信 ~ 二维码', '二维码 ~ 客服|微信', '联系 ~ 客服|支持'),
      ...english(
        'contact*|reach*|talk to|speak to|speak with|get in touch ~20 support|customer (service|support|care)|help-desk|a human|someone|an agent',
        'customer (service|support|care)|(human|live|email) support|support (team|email)',
        'support|contact|customer service ~14 wechat',
        'wechat ~14 support|contact|customer service|qr',
        'support ~10 qr-code',
        'qr-code ~12 support|contact',
        'scan* ~12 support',
      ),
    ],
  ],
  [
    'model-setup',
    [
      ...chinese(
        'api key|apikey|base url|模型配置|模型服务|测试并启用|切换模型',
        '配置 ~ 模型',
        '模型 ~ 配置',
        '配置|切换|添加|选择|选 ~ provider',
        'provider ~ 配置|设置',
      ),
      ...english(
        'api-keys?|base url',
        'test (&|and) (enable*|activate*)',
        `set-up|configure*|config|enable*|activate*|switch*|change*|register* ~16 ${models}`,
        `${models} ~16 set-up|configure*|config|enable*|activate*|switch*|change*|not working|won't work`,
        `use|pick|select|choose|which|what|add ~24 ${models} ~24 vantrel|this app|the app|settings|model service|api-keys?|llm`,
        `vantrel|this app|the app|settings|model service ~20 ${models}`,
      ),
    ],
  ],
  [
    'pet-customization',
    [
      ...chinese('人设|角色设定|宠物名字|开机自启|启动偏好', '修改|更改|改 ~4 名字'),
      ...english(
        'persona|system prompt|character settings?',
        "change*|rename*|set|edit*|customise*|customize*|update* ~10 (the )?(pet's|pet|your) name",
        'rename* ~12 (the )?(pet|character|you)',
        'launch*|start*|open* ~8 at login|on startup|automatically',
        'auto-start|auto-launch|startup preferences?|start (up )?with (the )?(system|computer)',
      ),
    ],
  ],
  [
    'personal-reminders',
    [
      ...chinese(
        '怎么|如何|在哪 ~10 设置|创建|新增|修改|取消|查看 ~8 提醒',
        '个人提醒 ~10 怎么用|如何使用|功能|隐私|通知',
        '我的提醒 ~10 在哪|设置|页面|隐私|通知',
        '稍后提醒|十分钟后再提醒 ~8 怎么|如何',
      ),
      ...english(
        'how|where ~16 set|create*|edit*|cancel*|view*|snooze* ~20 (personal )?reminders?',
        'personal reminders? ~20 work*|privacy|notifications?|settings?',
        'where (is|are) ~10 my reminders',
        'how (do|can) i snooze',
      ),
    ],
  ],
  [
    'daily-routines',
    [
      ...chinese('日常提醒|主动问候|早安提醒|午间提醒|下午茶提醒|晚间提醒', '开启|打开|关闭|取消 ~5 主动互动|日常提醒'),
      ...english(
        'daily check-ins?',
        'proactive (greetings?|messages?|check-ins?|reminders?|prompts?)',
        '(turn|switch) (on|off)|enable*|disable* ~16 (the )?(daily reminders?|daily check-ins?|proactive|check-ins?|greetings?)',
        'stop* ~12 checking in',
      ),
    ],
  ],
  [
    'updates-diagnostics',
    [
      ...chinese('诊断日志|打开日志|检查更新|应用更新|当前版本|版本号|故障排查'),
      ...english(
        'check|checking ~8 (for )?(app )?updates?',
        'app updates?',
        'updates? ~8 (the )?app',
        'app version|version number|version of the app|version of vantrel',
        '(which|what|current|latest|installed) (app )?version ~16 app|vantrel|installed|running',
        'diagnostics? ~10 logs?',
        'open*|view*|find|see ~8 (the )?(diagnostic )?logs?',
        'troubleshoot*',
      ),
    ],
  ],
  [
    'pet-interaction',
    [
      ...chinese(
        '移动桌宠|拖动桌宠|怎么拖动你|怎么移动你|隐藏桌宠|怎么隐藏你|停止回答|系统托盘',
        '桌宠 ~6 拖|移动',
        '拖|移动 ~6 桌宠',
        '托盘 ~ 桌宠|应用',
        '发送|停止 ~4 消息|回答',
      ),
      ...english(
        'move*|drag*|reposition*|relocate* ~12 (the )?(pet|it|you|window|character)',
        'hide*|minimise*|minimize* ~12 (the )?(pet|it|you|window|character)',
        '(system|in the|to the) tray',
        'stop* ~12 (the )?(reply|answer|response|generating|generation)',
      ),
    ],
  ],
  [
    'getting-started',
    [
      ...chinese(
        '桌宠|vantrel|梵特尔 ~ 怎么用|如何使用|使用方法|功能',
        '怎么使用你|你怎么用|你能做什么',
        '这个软件|这个应用 ~ 怎么用|如何使用|使用方法|功能',
      ),
      ...english(
        'get started|getting started',
        'what can (you|it|this app|vantrel|the pet) do',
        'what do you do',
        `how (do|can) (i|you)|how to ~12 use|work ~16 ${thisApp}|you`,
        `how does (${thisApp}) work`,
        'what (are|is) ~8 (the )?(features?|capabilit*)',
      ),
    ],
  ],
];

export function detectHelpTopic(text: string): HelpTopicId | undefined {
  // Stops at the first pattern that fits, so the order of phrases within one topic does not affect
  // the result. Without a match, find gives undefined and the optional access passes it on.
  return helpTopicMatchers.find(([, patterns]) => patterns.some((pattern) => pattern.test(text)))?.[0];
}
