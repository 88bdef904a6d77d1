import type { UpdateStatus } from '../../../../shared/config.ts';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import type { DockEdge, GuideId, Language } from '../../../../shared/values.ts';
import { formatErrorMessage } from '../../kit/errorMessages.ts';
import type { BubbleEntry, BubbleKind, BubblePresentation } from '../bubbles/bubbleLifecycle.ts';
import type { BubbleLifecycle } from '../bubbles/useBubbleLifecycle.ts';
import type { DesktopConversation, DesktopConversationState } from '../conversation/desktopConversation.ts';
import type { PetProfileState } from '../petProfile.ts';
import { graphemesIn } from './graphemes.ts';
import { archiveKeyStart, type PetReplies } from './petReplies.ts';
import type { ReminderDeliveries } from './reminderDeliveries.ts';

/** What the pet's words depend on beside the words themselves. */
export interface SpeechCircumstances {
  language: Language;
  /** Unknown until the application has told where the pet is. */
  edge: DockEdge | null;
  /** Unknown until then, too. */
  update: UpdateStatus | null;
  /** Something else has the user's attention: a reminder card, or a reaction of the pet. */
  isDistracted: boolean;
}

interface Voices {
  bubbles: BubbleLifecycle;
  conversation: DesktopConversation;
  reminders: ReminderDeliveries;
  replies: PetReplies;
  profile: {
    readonly state: Pick<PetProfileState, 'isLoaded' | 'petName'>;
    readonly dueGuide: GuideId | null;
    acknowledgeGuide(guide: GuideId): void;
  };
}

const guideBubbles = {
  'first-run': { kind: 'onboarding', text: 'firstRunGuide' },
  'brindel-announcement': { kind: 'featureAnnouncement', text: 'brindelGuide' },
} as const satisfies Record<GuideId, { kind: BubbleKind; text: string }>;

export const reminderKey = (occurrenceId: string): string => `personal-reminder:${occurrenceId}`;
export const promptKey = (promptId: string): string => `proactive:${promptId}`;

/** What may be said also at an edge of the screen. */
export const isUrgent = ({ descriptor: { sourceKey, kind } }: BubbleEntry): boolean =>
  kind === 'personalReminder' || sourceKey.startsWith(archiveKeyStart);

function wordsOfReply(
  { status, reply, error }: DesktopConversationState,
  language: Language,
): Pick<BubblePresentation, 'kind' | 'text' | 'textLength'> {
  const { thinking } = petTexts[language];
  switch (status) {
    case 'thinking':
      return { kind: 'thinking', text: thinking };
    case 'streaming':
      return { kind: 'streaming', text: reply || thinking };
    case 'idle':
      return { kind: 'result', text: reply, textLength: graphemesIn(reply) };
    case 'error':
      return { kind: 'error', text: `😖 ${error ? formatErrorMessage(error, language) : ''}` };
  }
}

/** Everything that the pet says as long as it holds true. Told of each change, it says what there is to say now. */
export class PetSpeech {
  readonly #voices: Voices;
  #hasGreeted = false;
  /** A request that was there while the pet sat at an edge; it is never shown. */
  #unheardKey: string | null = null;
  #lastPrompt: string | null = null;
  /** The versions that were offered and put off last. */
  #offeredUpdate: string | null = null;
  #declinedUpdate: string | null = null;
  readonly #shownGuides = new Set<GuideId>();

  constructor(voices: Voices) {
    this.#voices = voices;
  }

  speak(now: SpeechCircumstances): void {
    if (now.edge === null) return;
    if (now.edge !== 'free') this.#keepQuiet(now);
    this.#greet(now);
    this.#sayReply(now);
    this.#sayPrompt();
    this.#sayReminder(now);
    this.#sayUpdate(now);
    this.#sayGuide(now);
  }

  #keepQuiet({ update }: SpeechCircumstances): void {
    const { bubbles, conversation } = this.#voices;
    if (bubbles.active && !isUrgent(bubbles.active)) bubbles.dismissActive();
    if (bubbles.compactProactive) bubbles.dismissCompact();
    this.#unheardKey = conversation.state.presentationKey;
    conversation.dismissProactivePrompt();
    if (update?.state === 'downloaded') this.#declinedUpdate = update.version;
  }

  /** Only when it comes to the desktop, and never late. */
  #greet({ edge }: SpeechCircumstances): void {
    const { replies, profile } = this.#voices;
    if (this.#hasGreeted || !profile.state.isLoaded) return;
    this.#hasGreeted = true;
    if (edge === 'free') replies.greetAtStart(profile.state.petName);
  }

  #sayReply({ language }: SpeechCircumstances): void {
    const { bubbles, conversation } = this.#voices;
    const { presentationKey: sourceKey, status } = conversation.state;
    // A request that ended without a word takes its bubble with it.
    const shown = bubbles.active?.descriptor;
    const isUnfinished = shown?.kind === 'thinking' || shown?.kind === 'streaming';
    if (isUnfinished && shown.sourceKey !== sourceKey) bubbles.dismissActive();
    const isCovered = shown?.kind === 'personalReminder';
    if (!sourceKey || isCovered) return;
    if (sourceKey !== this.#unheardKey) {
      const words = wordsOfReply(conversation.state, language);
      bubbles.show({ sourceKey, ...words, onDismiss: conversation.acknowledgeError });
    }
    // What is over and cannot be seen is forgotten, so that it blocks nothing and never returns.
    const isOver = status === 'idle' || status === 'error';
    if (isOver && !bubbles.shows(sourceKey)) conversation.reset();
  }

  #sayPrompt(): void {
    const { bubbles, conversation } = this.#voices;
    const { proactivePrompt: prompt, status } = conversation.state;
    this.#withdrawPrompts(prompt && promptKey(prompt.id));
    if (!prompt || status !== 'idle' || prompt.id === this.#lastPrompt) return;
    this.#lastPrompt = prompt.id;
    bubbles.show({
      sourceKey: promptKey(prompt.id),
      kind: prompt.kind === 'ambient_line' ? 'proactiveAmbient' : 'proactiveSeed',
      text: prompt.text,
      businessExpiresAt: Date.parse(prompt.expiresAt),
      onDismiss: () => {
        if (conversation.state.proactivePrompt?.id === prompt.id) conversation.dismissProactivePrompt();
      },
    });
  }

  /** What does not hold any more is not left standing. */
  #withdrawPrompts(current: string | null): void {
    const { bubbles } = this.#voices;
    const { descriptor } = bubbles.active ?? {};
    const isPrompt = descriptor?.kind === 'proactiveAmbient' || descriptor?.kind === 'proactiveSeed';
    if (isPrompt && descriptor.sourceKey !== current) bubbles.dismissActive();
    if (bubbles.compactProactive && bubbles.compactProactive.descriptor.sourceKey !== current) bubbles.dismissCompact();
  }

  #sayReminder({ language }: SpeechCircumstances): void {
    const { bubbles, conversation, reminders } = this.#voices;
    const { items } = reminders.state;
    const { descriptor } = bubbles.active ?? {};
    if (descriptor?.kind === 'personalReminder') {
      const isGone = items.every(({ occurrenceId }) => reminderKey(occurrenceId) !== descriptor.sourceKey);
      if (isGone) bubbles.dismissActive();
    }
    const { first } = reminders;
    if (!first || conversation.state.status !== 'idle') return;
    bubbles.show({
      sourceKey: reminderKey(first.occurrenceId),
      kind: 'personalReminder',
      text: first.text ?? petTexts[language].reminderUnreadable,
    });
  }

  #sayUpdate({ update, language }: SpeechCircumstances): void {
    const version = this.#readyVersion(update);
    if (!version) return;
    this.#offeredUpdate = version;
    this.#voices.bubbles.show({
      sourceKey: `update:${version}`,
      kind: 'update',
      text: petTexts[language].updateReady(version),
      onDismiss: this.#declineUpdate,
    });
  }

  readonly #declineUpdate = (): void => {
    this.#declinedUpdate = this.#offeredUpdate;
  };

  #readyVersion(update: UpdateStatus | null): string | null {
    return update?.state === 'downloaded' && update.version !== this.#declinedUpdate ? update.version : null;
  }

  #sayGuide({ edge, update, isDistracted }: SpeechCircumstances): void {
    const { bubbles, conversation, reminders, profile } = this.#voices;
    const guide = profile.dueGuide;
    if (!guide || this.#shownGuides.has(guide) || edge !== 'free' || !update || this.#readyVersion(update)) return;
    if (isDistracted || conversation.state.status !== 'idle' || reminders.first || bubbles.compactProactive) return;
    if (bubbles.active && bubbles.active.descriptor.kind !== 'startup') return;
    this.#shownGuides.add(guide);
    const { kind, text } = guideBubbles[guide];
    bubbles.show({
      sourceKey: `guide:${guide}:1`,
      kind,
      text: (language) => petTexts[language][text],
      onDismiss: () => profile.acknowledgeGuide(guide),
    });
  }
}
