import type { UpdateStatus } from '../../../../shared/config.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { PetWindowState } from '../../../../shared/petWindow.ts';
import type { GuideId } from '../../../../shared/values.ts';
import type { Live } from '../../kit/live.ts';
import type { ReminderProposalFlow, ReminderProposalState } from '../../kit/reminders/reminderProposalFlow.ts';
import type { NoticeTeller } from '../agentNotices/noticeTeller.ts';
import type { PendingNotices } from '../agentNotices/pendingNotices.ts';
import type { BubbleKind } from '../bubbles/bubbleKinds.tsx';
import type { BubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import type { BubbleEntry } from '../bubbles/bubbleLifecycleState.ts';
import type { DesktopConversation, DesktopConversationState } from '../conversation/desktopConversation.ts';
import { isAtPlay, type PetInteractionState } from '../gestures/petInteractions.ts';
import type { PetProfile, PetProfileState } from '../petProfile.ts';
import type { SemanticReactions } from '../reactions/semanticReactions.ts';
import { archiveKeyStart, type PetReplies } from './petReplies.ts';
import type { ReminderDeliveries } from './reminderDeliveries.ts';

type Source<State> = Pick<Live<State>, 'state' | 'onChange'>;

/** What the pet may have to say, and what decides whether it says it now. A change in any of them is heard. */
export interface PetSpeechGiven {
  bubbles: BubbleLifecycle;
  conversation: DesktopConversation;
  reminders: ReminderDeliveries;
  notices: PendingNotices;
  profile: Source<Pick<PetProfileState, 'isLoaded' | 'characterId' | 'petName'>> &
    Pick<PetProfile, 'dueGuide' | 'acknowledgeGuide'>;
  /** Undefined until main has answered, like the place. */
  update: Source<UpdateStatus | null | undefined>;
  place: Source<Pick<PetWindowState, 'edge'> | null | undefined>;
  reactions: SemanticReactions;
  card: Pick<ReminderProposalFlow, 'state' | 'isOpen' | 'closeCreated' | 'onChange'>;
  pet: Source<Pick<PetInteractionState, 'scene' | 'tossVisual'>>;
}

interface Voices {
  replies: PetReplies;
  teller: NoticeTeller;
}

const guideKinds = {
  'first-run': 'onboarding',
  'brindel-announcement': 'featureAnnouncement',
} as const satisfies Record<GuideId, BubbleKind>;

export const reminderKey = (occurrenceId: string): string => `personal-reminder:${occurrenceId}`;
export const promptKey = (promptId: string): string => `proactive:${promptId}`;

/** Bubbles that are shown even at an edge of the screen. */
export const isUrgent = ({ descriptor: { sourceKey, kind } }: BubbleEntry): boolean =>
  kind === 'personalReminder' || sourceKey.startsWith(archiveKeyStart);

/**
 * A card of the reminders has the same place as the bubbles. Whatever comes later takes the place of the notice that a
 * reminder is saved, but only a reminder that is due covers a card that waits for the user.
 */
export const isInFrontOf = (
  { created, openedAt }: Pick<ReminderProposalState, 'created' | 'openedAt'>,
  { descriptor, shownAt }: BubbleEntry,
): boolean => shownAt > openedAt && (created !== null || descriptor.kind === 'personalReminder');

function topicOf({ status, reply, error }: DesktopConversationState) {
  switch (status) {
    case 'thinking':
      return { kind: 'thinking', about: null } as const;
    case 'streaming':
      return { kind: 'streaming', about: reply } as const;
    case 'idle':
      return { kind: 'result', about: reply } as const;
    case 'error':
      return { kind: 'error', about: error } as const;
  }
}

/** Decides after every change what the pet says. */
export class PetSpeech {
  readonly #given: PetSpeechGiven;
  readonly #voices: Voices;
  #isDue = false;
  #isDocked = false;
  #hasGreeted = false;
  /** A request from the time at an edge of the screen. It is never shown. */
  #unheardKey: string | null = null;
  #lastPrompt: string | null = null;
  /** The last version that was offered, and the last that the user put off. */
  #offeredUpdate: string | null = null;
  #declinedUpdate: string | null = null;
  readonly #shownGuides = new Set<GuideId>();

  constructor(given: PetSpeechGiven, voices: Voices) {
    this.#given = given;
    this.#voices = voices;
  }

  start(): Off {
    this.#listen();
    return together(...Object.values(this.#given).map(({ onChange }) => onChange(this.#listen)));
  }

  /** Waits for a microtask, so that changes that belong together are seen together. */
  readonly #listen = (): void => {
    if (this.#isDue) return;
    this.#isDue = true;
    queueMicrotask(() => {
      this.#isDue = false;
      this.#speak();
    });
  };

  #speak(): void {
    const { place, pet, card, bubbles } = this.#given;
    if (!place.state) return;
    this.#keepQuietAtEdges(place.state.edge !== 'free');
    this.#greet();
    this.#sayReply();
    this.#sayPrompt();
    this.#sayReminder();
    this.#sayUpdate();
    this.#sayGuide();
    this.#voices.teller.tellNext(!this.#isDocked && !isAtPlay(pet.state) && !card.isOpen);
    if (card.state.created && bubbles.active && isInFrontOf(card.state, bubbles.active)) card.closeCreated();
  }

  #keepQuietAtEdges(isDocked: boolean): void {
    const { bubbles, conversation, notices, reactions, update } = this.#given;
    const isNew = isDocked && !this.#isDocked;
    this.#isDocked = isDocked;
    if (!isDocked) return;
    if (isNew) {
      notices.clear();
      reactions.interrupt();
    }
    if (bubbles.active && !isUrgent(bubbles.active)) bubbles.dismissActive();
    if (bubbles.compactProactive) bubbles.dismissCompact();
    this.#unheardKey = conversation.state.presentationKey;
    conversation.dismissProactivePrompt();
    if (update.state?.state === 'downloaded') this.#declinedUpdate = update.state.version;
  }

  /** Once, when the pet appears. A pet at an edge of the screen does not greet later. */
  #greet(): void {
    const { isLoaded, characterId, petName } = this.#given.profile.state;
    if (this.#hasGreeted || !isLoaded) return;
    this.#hasGreeted = true;
    if (!this.#isDocked) this.#voices.replies.greetAtStart({ characterId, petName });
  }

  #sayReply(): void {
    const { bubbles, conversation } = this.#given;
    const { presentationKey: sourceKey, status } = conversation.state;
    // The bubble of a request that ended without a reply is closed.
    const shown = bubbles.active?.descriptor;
    const isUnfinished = shown?.kind === 'thinking' || shown?.kind === 'streaming';
    if (isUnfinished && shown.sourceKey !== sourceKey) bubbles.dismissActive();
    const isCovered = shown?.kind === 'personalReminder';
    if (!sourceKey || isCovered) return;
    if (sourceKey !== this.#unheardKey) {
      bubbles.show({ sourceKey, ...topicOf(conversation.state), onDismiss: conversation.acknowledgeError });
    }
    // A reply that is complete but not shown is forgotten. It would block other bubbles, or appear later.
    const isOver = status === 'idle' || status === 'error';
    if (isOver && !bubbles.shows(sourceKey)) conversation.reset();
  }

  #sayPrompt(): void {
    const { bubbles, conversation } = this.#given;
    const { proactivePrompt: prompt, status } = conversation.state;
    this.#withdrawPrompts(prompt && promptKey(prompt.id));
    if (!prompt || status !== 'idle' || prompt.id === this.#lastPrompt) return;
    this.#lastPrompt = prompt.id;
    bubbles.show({
      sourceKey: promptKey(prompt.id),
      kind: prompt.kind === 'ambient_line' ? 'proactiveAmbient' : 'proactiveSeed',
      about: prompt,
      businessExpiresAt: Date.parse(prompt.expiresAt),
      onDismiss: () => {
        if (conversation.state.proactivePrompt?.id === prompt.id) conversation.dismissProactivePrompt();
      },
    });
  }

  /** Closes bubbles of all prompts but the current one. */
  #withdrawPrompts(current: string | null): void {
    const { bubbles } = this.#given;
    const { descriptor } = bubbles.active ?? {};
    const isPrompt = descriptor?.kind === 'proactiveAmbient' || descriptor?.kind === 'proactiveSeed';
    if (isPrompt && descriptor.sourceKey !== current) bubbles.dismissActive();
    if (bubbles.compactProactive && bubbles.compactProactive.descriptor.sourceKey !== current) bubbles.dismissCompact();
  }

  #sayReminder(): void {
    const { bubbles, conversation, reminders } = this.#given;
    const { descriptor } = bubbles.active ?? {};
    if (descriptor?.kind === 'personalReminder') {
      const isGone = reminders.state.items.every(
        ({ occurrenceId }) => reminderKey(occurrenceId) !== descriptor.sourceKey,
      );
      if (isGone) bubbles.withdrawActive();
    }
    const { first } = reminders;
    if (!first || conversation.state.status !== 'idle') return;
    const sourceKey = reminderKey(first.occurrenceId);
    bubbles.show({ sourceKey, kind: 'personalReminder', about: first });
  }

  #sayUpdate(): void {
    const version = this.#readyVersion;
    if (!version) return;
    this.#offeredUpdate = version;
    this.#given.bubbles.show({
      sourceKey: `update:${version}`,
      kind: 'update',
      about: version,
      onDismiss: this.#declineUpdate,
    });
  }

  readonly #declineUpdate = (): void => {
    this.#declinedUpdate = this.#offeredUpdate;
  };

  get #readyVersion(): string | null {
    const { state } = this.#given.update;
    return state?.state === 'downloaded' && state.version !== this.#declinedUpdate ? state.version : null;
  }

  #sayGuide(): void {
    const { bubbles, conversation, reminders, profile, update, card, reactions } = this.#given;
    const guide = profile.dueGuide;
    if (!guide || this.#shownGuides.has(guide) || this.#isDocked || !update.state || this.#readyVersion) return;
    if (card.isOpen || reactions.request || reminders.first || bubbles.compactProactive) return;
    if (conversation.state.status !== 'idle') return;
    if (bubbles.active && bubbles.active.descriptor.kind !== 'startup') return;
    this.#shownGuides.add(guide);
    bubbles.show({
      sourceKey: `guide:${guide}:1`,
      kind: guideKinds[guide],
      about: null,
      onDismiss: () => profile.acknowledgeGuide(guide),
    });
  }
}
