/*
 * Supplies the wording for the pet settings: character choice, name, legacy persona, playful
 * interaction and action bar. Labels and hints are fixed strings, while messages that mention a
 * name are functions, since word order and quotation marks differ between the languages.
 * `settingsTexts` spreads these keys into the top level of its result, so they share one namespace
 * with the shell and preference texts and need distinctive names.
 */
import type { Language } from '../../../../shared/values.ts';

/**
 * Two hints cover the choice of character: `characterHint` says that the persona changes too,
 * `characterLegacyPersonaHint` that chats keep the custom persona until it is restored.
 * `petTossDescription` holds three parts separated by \n, which HTML collapses to spaces unless
 * the styling preserves line breaks. Its 3 seconds and half second are plain text, so new timings
 * must be entered in both languages.
 */
const zh = {
  characterHeading: '🐾 选择角色',
  characterHint: '桌面形象、反应动画、默认名字和应用托管的性格会一起换。',
  characterLegacyPersonaHint: '桌面形象、反应动画和当前名字会一起换；聊天仍沿用旧版自定义性格，直到你确认恢复。',
  characterPickerLabel: '桌面角色',
  characterMossbellName: '绒绒团',
  characterMossbellDescription: '安静好奇、温柔可靠的小伙伴',
  characterBrindelName: '莓果果',
  characterBrindelDescription: '安静观察、温柔有主见的小伙伴',
  characterCurrentBadge: '当前',
  // Expects the name as it should be displayed, in the user's language; the brackets are added
  // here.
  characterChangedFlash: (name: string) => `已切换为「${name}」`,
  petNameHeading: '🐾 宠物名字',
  petNameHint: '名字只在这里改，气泡、输入框和聊天时的自称都会跟着变。',
  petNameLabel: '名字',
  saveNameButton: '保存名字',
  // Inserts the name twice: 'Moss' gives "已改名为「Moss」，去看看Moss怎么说～".
  renamedFlash: (name: string) => `已改名为「${name}」，去看看${name}怎么说～`,
  legacyPersonaHeading: '🎭 旧版自定义角色',
  legacyPersonaHint:
    '这台设备还在用旧版本保存的自定义性格。聊天会继续使用它，但这里不再显示或编辑；你可以把它换成当前角色的应用托管性格。',
  resetLegacyPersonaButton: '恢复应用托管角色',
  resetLegacyPersonaFlash: '已恢复应用托管角色',
  petTossHeading: '👐 趣味互动',
  petTossHint: '两种玩法都直接在桌面角色身上开始。',
  petTossLabel: '长按与晃一晃',
  petTossDescription:
    '长按：在宠物身上按住左键 3 秒。想快一点，就连点两下并按住第二下约半秒，或按一次鼠标中键。\n晃一晃：按住宠物，左右快速移动鼠标。\n每次都会随机开启一个小剧场，动画遵循系统的动态效果设置。',
  petTossOnFlash: '已开启长按与晃一晃',
  petTossOffFlash: '已关闭长按与晃一晃',
  dockHeading: '操作条',
  dockHint: '无论选哪种，右键点宠物都能打开设置和对话中心，或把它隐藏。',
  dockOptionCompact: '极简（点聊天图标展开输入框）',
  dockOptionAlways: '完整常显（输入框一直展开）',
  dockChangedFlash: '操作条形态已切换',
};

/**
 * Character names are chosen per language, not transliterated: 绒绒团 appears here as "Little
 * Tuftling". The keys, not the names, are what stays the same across languages.
 */
const en: typeof zh = {
  characterHeading: '🐾 Choose Character',
  characterHint: 'The desktop character, its reactions, the default name and the managed persona change together.',
  characterLegacyPersonaHint:
    'The desktop character, its reactions and the current name change together. Chats keep your legacy custom persona until you confirm the restore.',
  characterPickerLabel: 'Desktop character',
  characterMossbellName: 'Little Tuftling',
  characterMossbellDescription: 'Quietly curious, gentle and dependable',
  characterBrindelName: 'Brindel',
  characterBrindelDescription: 'Quietly observant, gentle and opinionated',
  characterCurrentBadge: 'Current',
  characterChangedFlash: (name: string) => `Switched to ${name}`,
  petNameHeading: '🐾 Pet Name',
  petNameHint:
    'This is the one place to change it. Bubbles, the input box and what the pet calls itself in chat all follow.',
  petNameLabel: 'Name',
  saveNameButton: 'Save Name',
  // The name stands in double quotes at first and bare the second time, so it should arrive
  // without quotes of its own.
  renamedFlash: (name: string) => `Renamed to "${name}" — go see what ${name} has to say~`,
  legacyPersonaHeading: '🎭 Legacy Custom Character',
  legacyPersonaHint:
    'This device still uses a custom persona saved by an earlier version. Chats keep using it, but it is no longer shown or edited here. You can replace it with the managed persona of the chosen character.',
  resetLegacyPersonaButton: 'Restore Managed Character',
  resetLegacyPersonaFlash: 'Managed character restored',
  petTossHeading: '👐 Playful Interaction',
  petTossHint: 'Both start right on the desktop character.',
  petTossLabel: 'Hold and shake',
  petTossDescription:
    'Hold: keep the left button pressed on the pet for 3 seconds. For a quicker start, click twice and keep the second press down for about half a second, or press the middle button once.\nShake: hold the pet and move the pointer quickly from side to side.\nEach opens a random little scene, and motion follows your system preference.',
  petTossOnFlash: 'Hold and shake enabled',
  petTossOffFlash: 'Hold and shake disabled',
  dockHeading: 'Action Bar',
  dockHint: 'Whatever you choose, right-clicking the pet always offers settings, the conversation center and hide.',
  dockOptionCompact: 'Compact (click the chat icon to open the input)',
  dockOptionAlways: 'Always expanded (input box always visible)',
  dockChangedFlash: 'Action bar style changed',
};

/**
 * `Readonly` stops an entry from being replaced through this type; the strings inside are not
 * marked read-only.
 */
export const petTexts: Readonly<Record<Language, typeof zh>> = { zh, en };
