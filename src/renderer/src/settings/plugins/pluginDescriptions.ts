import type { Language } from '../../../../shared/values.ts';

/** One or two short sentences for users. */
export const pluginDescriptions: Readonly<Record<string, Readonly<Record<Language, string>>>> = {
  'resource.characters': {
    zh: '两个角色的形象和全部动作。',
    en: 'The looks of both characters, and all their moves.',
  },
  'system.pet-shell': {
    zh: '让宠物出现在桌面上：它的窗口、样子和反应。',
    en: 'Puts the pet on your desktop: its window, its looks and its reactions.',
  },
  'system.settings-shell': {
    zh: '设置、插件中心和诊断日志的入口。',
    en: 'The way to the settings, the plugin center and the diagnostic logs.',
  },
  'builtin.desktop-archive': {
    zh: '拖到宠物身上的文件，会收进桌面上的一个文件夹，不会离开这台电脑。',
    en: 'Files that you drop on the pet move into one folder on your desktop. They never leave this computer.',
  },
  'builtin.rest-screen': {
    zh: '按一下快捷键，所有屏幕都换上安静的休息场景。场景就在本机，不用联网。',
    en: 'One shortcut covers every screen with a quiet scene for your break. It needs no network.',
  },
  'builtin.personal-reminders': {
    zh: '把你的提醒加密存在本机，到点由宠物和系统通知告诉你。',
    en: 'Keeps your reminders encrypted on this computer. When one is due, the pet and a notification tell you.',
  },
  'builtin.interaction-packs': {
    zh: '长按、晃一晃，和宠物玩一会儿。',
    en: 'Hold the pet or shake it, and it plays along.',
  },
  'builtin.proactive-companion': {
    zh: '点一点，宠物就会回应；它偶尔也会主动问候，尽量不打扰你。',
    en: 'The pet answers when you tap it, and now and then checks in on you without getting in your way.',
  },
  'builtin.conversation-center': {
    zh: '用你自己选的模型和宠物聊天。聊天只保留到退出为止，也可以加密存在本机。',
    en: 'Chat with the pet through a model that you choose. Chats are gone when you quit, or stay here encrypted if you like.',
  },
  'integration.agent-runtime': {
    zh: '让宠物跟上 Codex、DeepSeek Harness、千问办公和 WorkBuddy 的任务。',
    en: 'Lets the pet follow the tasks of Codex, DeepSeek Harness, QwenWork and WorkBuddy.',
  },
  'agent.codex': {
    zh: '连接 Codex 的应用和命令行，可以随时更新、暂停或自检。宠物只知道任务进行到哪一步，不知道内容。',
    en: 'Links the Codex app and CLI; you can update, pause or test the link. The pet learns how far a task is, never what it is about.',
  },
  'agent.dsh': {
    zh: '连接 DeepSeek Harness 网页版，可以随时自检。宠物只知道任务进行到哪一步；网页里的小宠物能请它做几个固定动作。',
    en: 'Links DeepSeek Harness Web; you can test the link. The pet learns how far a task is, and the small pet on the page can ask it for a few set moves.',
  },
  'agent.qwenwork': {
    zh: '连接千问办公桌面版，可以随时自检。宠物只知道任务进行到哪一步，不知道内容。',
    en: 'Links the QwenWork desktop app; you can test the link. The pet learns how far a task is, never what it is about.',
  },
  'agent.workbuddy': {
    zh: '连接 WorkBuddy 桌面版，可以随时自检。宠物只知道任务进行到哪一步，不知道内容。',
    en: 'Links the WorkBuddy desktop app; you can test the link. The pet learns how far a task is, never what it is about.',
  },
  'application.vscode': {
    zh: '连接后，宠物会知道任务和调试何时开始、何时结束，看不到源码和控制台。',
    en: 'Once linked, the pet knows when a task or a debug session starts and ends. It sees neither source code nor console.',
  },
  'application.jetbrains': {
    zh: '连接后，宠物会知道运行、测试、调试和构建的开始与结果，看不到你的代码。',
    en: 'Once linked, the pet knows when you run, test, debug or build, and how it went. It never sees your code.',
  },
  'application.terminal': {
    zh: '连接后，宠物会知道 iTerm2 或 shell 里的命令何时开始、是否成功，但不知道是什么命令。',
    en: 'Once linked, the pet knows when a command in iTerm2 or your shell starts and whether it worked, but not which command it is.',
  },
  'application.browser': {
    zh: '连接后，宠物会知道下载的进展，以及你逐个允许的网站何时打开。它看不到网址和浏览历史。',
    en: 'Once linked, the pet knows about downloads, and when you are on a site that you have allowed. It sees no addresses and no history.',
  },
  'application.obsidian': {
    zh: '连接后，宠物会知道笔记何时新建、改完或打开，看不到内容、文件名和你的库。',
    en: 'Once linked, the pet knows when a note is created, edited or opened. It sees no text, no file names and nothing of your vault.',
  },
  'application.blender': {
    zh: '连接后，宠物会知道 Blender 何时渲染、保存和载入，看不到项目路径和作品。',
    en: 'Once linked, the pet knows when Blender renders, saves or loads. It sees neither your work nor where it is stored.',
  },
  'application.wps': {
    zh: '连接后，宠物会知道文字、表格和演示的文档与窗口何时打开、关闭，看不到内容、文件名、路径和选区。',
    en: 'Once linked, the pet knows when documents and windows of Writer, Spreadsheets and Presentation open and close. It sees no content, names, paths or selections.',
  },
  'native-pet.codex-surfaces': {
    zh: '把你选的角色装进 ChatGPT App 和 Codex CLI。原来的宠物会先备份，可以恢复；装好后由你亲眼确认。',
    en: 'Puts the character of your choice into the ChatGPT app and the Codex CLI. The pet that was there is backed up and can come back. You then confirm that you see yours.',
  },
  'integration.native-pet': {
    zh: '把两个角色带进 ChatGPT App、Codex CLI 和网页版。',
    en: 'Takes both characters along into the ChatGPT app, the Codex CLI and the web.',
  },
  'integration.wechat-experiment': {
    zh: '在微信里和这台电脑上的宠物聊天。这是实验功能，你配对之前它什么也不做。',
    en: 'Chat from WeChat with the pet on this computer. This is an experiment, and does nothing until you pair it.',
  },
};
