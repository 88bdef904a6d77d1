import type { ReactNode } from 'react';
import type { AppErrorPayload } from '../../../../shared/errors.ts';
import { type PetTexts, petTexts } from '../../../../shared/i18n/pet.ts';
import type { ProactivePrompt, TapReply } from '../../../../shared/proactive.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import { type CharacterId, type Language, petNameIn } from '../../../../shared/values.ts';
import { formatErrorMessage } from '../../kit/errorMessages.ts';
import type { AgentStatusPresentation } from './agentStatus.ts';
import {
  type Answering,
  CopyAction,
  GuideActions,
  PromptActions,
  ReminderActions,
  StopAction,
  UpdateActions,
} from './BubbleActions.tsx';
import { graphemesIn } from './graphemes.ts';

export const bubbleTiming = {
  startupMs: 8000,
  guideMs: 12_000,
  tapMs: 5000,
  agentStatusMs: 8000,
  errorMs: 30_000,
  proactiveExpandedMs: 20_000,
  proactiveExpandedHardMs: 60_000,
  transientHardMs: 120_000,
  resultBaseMs: 20_000,
  resultPerGraphemeMs: 80,
  resultMaxMs: 45_000,
};
const timing = bubbleTiming;

/** A text that is looked up when it is shown, so that it follows the language. */
export type Words = (texts: PetTexts) => string;

/** What a bubble of each kind is about. */
export interface BubbleTopics {
  personalReminder: ReminderDelivery;
  thinking: null;
  /** The reply so far. */
  streaming: string;
  error: AppErrorPayload | Words | null;
  result: string | Words;
  agentStatus: { text: Words; status(texts: PetTexts): AgentStatusPresentation };
  tap: TapReply | null;
  proactiveAmbient: ProactivePrompt;
  proactiveSeed: ProactivePrompt;
  /** The version that is ready to install. */
  update: string;
  onboarding: null;
  featureAnnouncement: null;
  startup: { characterId: CharacterId; petName: string };
}
export type BubbleKind = keyof BubbleTopics;

interface BubbleRules<Topic> {
  /** A bubble replaces one of the same or a lower priority. */
  priority: number;
  /** Closes the bubble after this time, not counting while somebody reads it. Null: it stays until it is answered. */
  softMs: number | null | ((topic: Topic) => number);
  /** Closes the bubble even while somebody reads it. */
  hardMs: number | null;
  /** Whether it can be closed without an answer. */
  dismissible: boolean;
  words(topic: Topic, texts: PetTexts, language: Language): string;
  /** The buttons below the words. */
  answers?(topic: Topic, answering: Answering): ReactNode;
}

const lasting = { softMs: null, hardMs: null, dismissible: false };
const passing = { hardMs: timing.transientHardMs, dismissible: true };
const proactive: BubbleRules<ProactivePrompt> = {
  priority: 60,
  softMs: timing.proactiveExpandedMs,
  hardMs: timing.proactiveExpandedHardMs,
  dismissible: false,
  words: ({ text }) => text,
  answers: (prompt, answering) => <PromptActions {...answering} prompt={prompt} />,
};

const wordsOfResult = (reply: string | Words, texts: PetTexts) => (typeof reply === 'string' ? reply : reply(texts));

/** Counts the English text, since it is the longer one. */
function readingTime(reply: string | Words): number {
  const length = graphemesIn(wordsOfResult(reply, petTexts.en));
  return Math.min(timing.resultMaxMs, timing.resultBaseMs + length * timing.resultPerGraphemeMs);
}

/** Everything that the pet can say, the most urgent first. */
export const bubbleKinds: { readonly [Kind in BubbleKind]: BubbleRules<BubbleTopics[Kind]> } = {
  personalReminder: {
    priority: 110,
    ...lasting,
    words: ({ text }, texts) => text ?? texts.reminderUnreadable,
    answers: (delivery, answering) => <ReminderActions {...answering} delivery={delivery} />,
  },
  thinking: {
    priority: 100,
    ...lasting,
    words: (_, texts) => texts.thinking,
  },
  streaming: {
    priority: 100,
    ...lasting,
    words: (reply, texts) => reply || texts.thinking,
    answers: (_, answering) => <StopAction {...answering} />,
  },
  error: {
    priority: 90,
    softMs: timing.errorMs,
    ...passing,
    words: (error, texts, language) =>
      typeof error === 'function' ? error(texts) : `😖 ${error ? formatErrorMessage(error, language) : ''}`,
  },
  result: {
    priority: 80,
    softMs: readingTime,
    ...passing,
    words: wordsOfResult,
    answers: (reply, answering) => <CopyAction {...answering} text={wordsOfResult(reply, answering.texts)} />,
  },
  agentStatus: {
    priority: 75,
    softMs: timing.agentStatusMs,
    ...passing,
    words: ({ text }, texts) => text(texts),
  },
  tap: {
    priority: 70,
    softMs: timing.tapMs,
    ...passing,
    words: (reply, texts) => reply?.text ?? texts.tapFallback,
  },
  proactiveAmbient: proactive,
  proactiveSeed: proactive,
  update: {
    priority: 50,
    ...lasting,
    words: (version, texts) => texts.updateReady(version),
    answers: (_, answering) => <UpdateActions {...answering} />,
  },
  onboarding: {
    priority: 45,
    softMs: timing.guideMs,
    ...passing,
    words: (_, texts) => texts.firstRunGuide,
    answers: (_, answering) => <GuideActions {...answering} guide="firstRunGuide" />,
  },
  featureAnnouncement: {
    priority: 45,
    softMs: timing.guideMs,
    ...passing,
    words: (_, texts) => texts.brindelGuide,
    answers: (_, answering) => <GuideActions {...answering} guide="brindelGuide" />,
  },
  startup: {
    priority: 40,
    softMs: timing.startupMs,
    ...passing,
    words: ({ characterId, petName }, texts, language) => texts.greeting(petNameIn(language, characterId, petName)),
  },
};

export type DismissReason = 'manual' | 'expired';

/** A bubble that the pet is asked to show. */
export type BubblePresentation<Kind extends BubbleKind = BubbleKind> = {
  [Each in Kind]: {
    /** Identifies the bubble: the same key again only changes its words. */
    sourceKey: string;
    kind: Each;
    about: BubbleTopics[Each];
    /** When it is no longer of use, in milliseconds since the epoch. */
    businessExpiresAt?: number;
    /** Called when the user closes it or its time is over, but not when another bubble replaces it. */
    onDismiss?: (reason: DismissReason) => void;
  };
}[Kind];

export const wordsOf = <Kind extends BubbleKind>({ kind, about }: BubblePresentation<Kind>, language: Language) =>
  bubbleKinds[kind].words(about, petTexts[language], language);

export const answersTo = <Kind extends BubbleKind>({ kind, about }: BubblePresentation<Kind>, answering: Answering) =>
  bubbleKinds[kind].answers?.(about, answering);

/** How long it may stay when nobody reads it. */
export function softTimeOf<Kind extends BubbleKind>({ kind, about }: BubblePresentation<Kind>): number | null {
  const { softMs } = bubbleKinds[kind];
  return typeof softMs === 'function' ? softMs(about) : softMs;
}
