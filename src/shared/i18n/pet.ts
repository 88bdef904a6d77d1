/** What the pet says and how it is labelled. */

import type { Language } from '../values.ts';

const zh = {
  introducePrompt: (name: string) =>
    `（系统提示）你的名字现在改叫「${name}」。请用你的语气，用一句话重新跟主人打个招呼并做个简短自我介绍。`,
};

export type PetTexts = typeof zh;

const en: PetTexts = {
  introducePrompt: (name) =>
    `(System note) Your name is now "${name}". In your own voice, greet your owner again in one sentence and give a brief self-introduction.`,
};

export const petTexts: Readonly<Record<Language, PetTexts>> = { zh, en };
