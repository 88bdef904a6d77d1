/** What the pet says of its own accord, as far as other features read it. */

import type { Language } from './values.ts';

export const proactiveCategories = [
  'companionship',
  'creativity',
  'encouragement',
  'focus',
  'gratitude',
  'lightness',
  'reflection',
  'resilience',
  'rest',
  'self_care',
] as const;
export type ProactiveCategory = (typeof proactiveCategories)[number];

export const proactiveMoments = ['morning', 'focus', 'noon', 'afternoon', 'tea', 'evening', 'relax', 'night'] as const;
export type ProactiveMoment = (typeof proactiveMoments)[number];

export const proactiveSources = ['builtin', 'remote-cache'] as const;
export type ProactiveSource = (typeof proactiveSources)[number];

/** The kinds of line that a chat can answer. */
export const proactiveSourceKinds = ['ambient_line', 'conversation_seed'] as const;
export type ProactiveSourceKind = (typeof proactiveSourceKinds)[number];

/** The companion line that a chat turn answers, kept beside the user's message. */
export interface ProactiveSourceContext {
  contentId: string;
  packId: string;
  source: ProactiveSource;
  kind: ProactiveSourceKind;
  primaryCategory: ProactiveCategory;
  moment: ProactiveMoment;
  language: Language;
  text: string;
}
