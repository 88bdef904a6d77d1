/** What the pet reminds of at which time of day. After a change of these messages, `npm run content` packs them anew. */

import type { ProactiveMoment } from '../proactive.ts';
import type { Language } from '../values.ts';

/**
 * One moment of the day in one language: two captions that describe it and the lines that the pet
 * can say then.
 */
export interface RoutineScene {
  /**
   * Shown wording, which may differ from the key: focus is labelled 'Late Morning' and relax
   * 'Wind-down'. Code should compare the ProactiveMoment key and not this text, which changes with
   * the language.
   */
  label: string;
  /**
   * Sums up the topics of the messages below it, as noon does with lunch, water and a break. When
   * a message moves to another topic, this caption has to follow.
   */
  description: string;
  /**
   * The tuple fixes the number at three, so a fourth line or a missing one fails to compile in
   * either language. The same position carries the same idea in both: the second noon line is
   * about water and soup, the third about a ten-minute nap. Keep that pairing when rewriting a
   * line, so that an index means the same whatever the language.
   */
  messages: readonly [string, string, string];
}

/**
 * Keyed by language first and by moment second. Both records are complete by type, so a new moment
 * needs a scene in zh and in en before this compiles. The lines are written for their language and
 * not translated word for word; jokes and emoji may differ. Many name a meal or a time of day, so
 * a line cannot simply be moved to another moment. Readonly is checked only at compile time, as
 * nothing here is frozen.
 */
export const routineSceneTexts: Readonly<Record<Language, Readonly<Record<ProactiveMoment, RoutineScene>>>> = {
  zh: {
    morning: {
      label: '早晨',
      description: '早安、早餐和新一天',
      messages: [
        '早呀，先吃点东西吧，肚子醒了人才算醒。',
        '新的一天开张啦，先喝杯水剪个彩吧 💧',
        '早上好，伸个大懒腰，把夜里的褶子抻平。',
      ],
    },
    focus: {
      label: '上午',
      description: '专注间隙和短暂活动',
      messages: [
        '让眼睛去窗边散个步吧，挑最远的地方看。',
        '起来走几步吧，让椅子也喘口气，它不好意思开口。',
        '留一分钟给发呆吧，好主意常在那儿排队。',
      ],
    },
    noon: {
      label: '午间',
      description: '午饭、补水和午休',
      messages: [
        '到饭点啦，今天也给自己挑点爱吃的吧 🍚',
        '吃饭记得配点水，来碗热汤当然也算数。',
        '吃饱了就眯一会儿吧，十分钟也是正经午觉。',
      ],
    },
    afternoon: {
      label: '午后',
      description: '午后醒神和轻量陪伴',
      messages: [
        '起来晃两下吧，瞌睡虫最怕坐摇摇车了。',
        '来口水吧，脑袋和花一样，浇一浇才精神 🌱',
        '眨眨眼，再望望远处，数到二十就回来。',
      ],
    },
    tea: {
      label: '下午茶',
      description: '喝水、活动肩颈和收尾',
      messages: [
        '下午茶时间到，茶也好水也好，杯子别空着 🍵',
        '松松肩膀，慢慢转转脖子，它们撑了大半天啦。',
        '挑件小事先收个尾吧，傍晚的你会偷着乐。',
      ],
    },
    evening: {
      label: '傍晚',
      description: '下班收尾和晚饭',
      messages: [
        '今天先到这儿也行，剩下的写张纸条给明天。',
        '晚饭时间到，给自己添碗热乎的吧 🍲',
        '出门溜达一小圈吧，傍晚的风不收门票。',
      ],
    },
    relax: {
      label: '晚间',
      description: '放松、陪伴和减少久坐',
      messages: [
        '起来走一圈吧，顺便看看厨房还在不在原地。',
        '给眼睛换个不发光的东西看看，墙也挺耐看的。',
        '靠着歇会儿吧，什么都不想也是一种本事。',
      ],
    },
    night: {
      label: '睡前',
      description: '收尾、放下屏幕和准备休息',
      messages: [
        '今天可以盖章收工啦，没做完的明天也认得你。',
        '让屏幕先睡吧，它闭眼了，你的眼睛才好打烊。',
        '被窝已经给你留好位置啦，做个圆圆的梦吧 🌙',
      ],
    },
  },
  en: {
    morning: {
      label: 'Morning',
      description: 'Good morning, breakfast, a fresh start',
      messages: [
        'Morning! With a bit of breakfast, the day gets much easier to talk to.',
        'New day, first sip. A glass of water makes a fine opening ceremony. 💧',
        'Good morning! One long stretch, and the night’s creases are gone.',
      ],
    },
    focus: {
      label: 'Late Morning',
      description: 'Focus breaks and a quick stretch',
      messages: [
        'Let your eyes out for a walk: through the window and as far as it goes.',
        'Up for a few steps? Your chair is too polite to ask for a break.',
        'Leave a minute for staring into space. Good ideas like to park there.',
      ],
    },
    noon: {
      label: 'Noon',
      description: 'Lunch, water, a midday break',
      messages: [
        'Lunch o’clock! Something you really like would be an excellent choice.',
        'A little water with lunch? Soup counts. So does a very juicy pear. 🍐',
        'A ten-minute nap is still a nap. I’m something of an expert.',
      ],
    },
    afternoon: {
      label: 'Early Afternoon',
      description: 'An afternoon pick-me-up',
      messages: [
        'A little wiggle keeps the afternoon from settling on you like dust.',
        'Time to water the human. Plants swear by it, and look at them. 🌱',
        'Find the farthest thing you can see and look at it for twenty seconds.',
      ],
    },
    tea: {
      label: 'Tea Time',
      description: 'Water, loosen up, start wrapping up',
      messages: [
        'Tea time! Or water time. An empty cup looks so lonely at this hour. ☕',
        'Roll your shoulders slowly, like a cat that has nowhere to be.',
        'Finish one small thing now, and the evening starts with a bonus.',
      ],
    },
    evening: {
      label: 'Evening',
      description: 'Wrapping up work and dinner',
      messages: [
        'Leave tomorrow a little note about the rest, and call it a day.',
        'Dinner time! Something warm would round the day off nicely. 🍲',
        'A short stroll, perhaps? Evening air is free, and freshly made.',
      ],
    },
    relax: {
      label: 'Wind-down',
      description: 'Unwind, company, less sitting',
      messages: [
        'Stand up and sway a little, as if someone had put on a slow song. 🎵',
        'Look at something that doesn’t glow for a minute. Walls are underrated.',
        'Lean back for a while. Nobody is keeping score this evening.',
      ],
    },
    night: {
      label: 'Bedtime',
      description: 'Wrap up, screens down, wind down for bed',
      messages: [
        'That’s today signed and sealed. The rest keeps until the morning.',
        'Let the screen nod off first. Your eyes can close up shop right after.',
        'The bed has saved your place. Sleep well, and dream of round things. 🌙',
      ],
    },
  },
};

/**
 * With typed arguments both lookups hit, so there is no fallback: 'tea' and 'en' give the scene
 * labelled 'Tea Time'. Check strings from outside first, because an unknown language throws here
 * and an unknown moment returns undefined. The result is the shared table entry and not a copy, so
 * do not change it.
 */
export const routineSceneFor = (moment: ProactiveMoment, language: Language) => routineSceneTexts[language][moment];
