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

/** In minutes of the user's day. The pet may speak first at the beginning of a window, at its end, and every half hour between. */
export const proactiveMomentWindows: Readonly<Record<ProactiveMoment, { startMinute: number; endMinute: number }>> = {
  morning: { startMinute: 480, endMinute: 570 },
  focus: { startMinute: 600, endMinute: 690 },
  noon: { startMinute: 720, endMinute: 780 },
  afternoon: { startMinute: 810, endMinute: 900 },
  tea: { startMinute: 930, endMinute: 1020 },
  evening: { startMinute: 1050, endMinute: 1170 },
  relax: { startMinute: 1200, endMinute: 1290 },
  night: { startMinute: 1320, endMinute: 1380 },
};

/** 510 is "08:30". */
export function clockTimeOf(minute: number): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${twoDigits(Math.floor(minute / 60))}:${twoDigits(minute % 60)}`;
}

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

export const routineReminderTypes = [
  'hydration',
  'meal',
  'vision_break',
  'movement',
  'short_rest',
  'wrap_up',
  'sleep',
] as const;
export type RoutineReminderType = (typeof routineReminderTypes)[number];

interface Emitted {
  id: string;
  contentId: string;
  packId: string;
  moment: ProactiveMoment;
  language: Language;
  text: string;
  /** ISO times in UTC. */
  emittedAt: string;
  expiresAt: string;
}

/** What the pet says now of its own accord; there is at most one. */
export type ProactivePrompt =
  | (Emitted & {
      origin: 'companion';
      source: ProactiveSource;
      kind: ProactiveSourceKind;
      primaryCategory: ProactiveCategory;
    })
  | (Emitted & {
      origin: 'routine-reminder';
      source: 'compiled-fallback' | 'remote-cache';
      kind: 'conversation_seed';
      reminderType: RoutineReminderType;
    });

/** What is kept of a companion line that the user answers; a routine reminder leaves nothing. */
export function toSourceContext(prompt: ProactivePrompt): ProactiveSourceContext | undefined {
  if (prompt.origin !== 'companion') return undefined;
  const { contentId, packId, source, kind, primaryCategory, moment, language, text } = prompt;
  return { contentId, packId, source, kind, primaryCategory, moment, language, text };
}

export const proactiveFeedbackValues = ['like', 'dislike'] as const;
export type ProactiveFeedback = (typeof proactiveFeedbackValues)[number];

export interface ProactiveFeedbackResult {
  ok: boolean;
  changed: boolean;
  /** None after it was taken back. */
  feedback: ProactiveFeedback | null;
}

/** While any of these holds, the pet does not speak first. */
export interface ProactiveUiBusy {
  dragging: boolean;
  composing: boolean;
  modal: boolean;
  docked: boolean;
}

/** What the pet says when it is tapped. */
export interface TapReply {
  id: string;
  text: string;
}
