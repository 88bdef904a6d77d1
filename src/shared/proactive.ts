/** Types of what the pet says on its own initiative, for the features that react to it. */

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

/** Minutes since midnight. The pet may speak at the start of a window, at its end, and every half hour in between. */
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

/** 510 becomes "08:30". */
export function clockTimeOf(minute: number): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${twoDigits(Math.floor(minute / 60))}:${twoDigits(minute % 60)}`;
}

export const proactiveSources = ['builtin', 'remote-cache'] as const;
export type ProactiveSource = (typeof proactiveSources)[number];

/** Kinds of companion lines that the user can reply to. */
export const proactiveSourceKinds = ['ambient_line', 'conversation_seed'] as const;
export type ProactiveSourceKind = (typeof proactiveSourceKinds)[number];

/** The companion line that a chat message replies to, stored with the message. */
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
  /** ISO 8601, in UTC. */
  emittedAt: string;
  expiresAt: string;
}

/** What the pet says at the moment on its own initiative. There is at most one. */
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

/** The part of a companion line that is stored with the user's reply. Undefined for routine reminders. */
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
  /** Null when the user has withdrawn it. */
  feedback: ProactiveFeedback | null;
}

/** While one of these is true, the pet stays silent unless spoken to. */
export interface ProactiveUiBusy {
  dragging: boolean;
  composing: boolean;
  modal: boolean;
  docked: boolean;
}

/** The pet's line when it is clicked. */
export interface TapReply {
  id: string;
  text: string;
}
