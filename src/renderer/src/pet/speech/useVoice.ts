import { useEffect, useState } from 'react';
import { systemClock } from '../../../../shared/clock.ts';
import { hasModel } from '../../../../shared/config.ts';
import { useLive } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { AgentNews } from '../agentNotices/agentNews.ts';
import { NoticeTeller } from '../agentNotices/noticeTeller.ts';
import { PendingNotices } from '../agentNotices/pendingNotices.ts';
import { useBubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import type { DesktopConversation } from '../conversation/desktopConversation.ts';
import { useDesktopConversation } from '../conversation/useDesktopConversation.ts';
import { petApi } from '../petApi.ts';
import type { PetPlace } from '../petPlace.ts';
import { PetProfile } from '../petProfile.ts';
import { useSemanticReactions } from '../reactions/semanticReactions.ts';
import { PetReplies } from './petReplies.ts';
import { PetSpeech, type PetSpeechGiven, promptKey } from './petSpeech.ts';
import { ProactiveFeedback } from './proactiveFeedback.ts';
import { ReminderDeliveries } from './reminderDeliveries.ts';

export type Voice = ReturnType<typeof useVoice>;

/** Everything that the pet can talk about, and its profile. */
export function useVoice(place: PetPlace) {
  const bubbles = useBubbleLifecycle();
  const reactions = useSemanticReactions();
  const conversation = useDesktopConversation({
    onDesktopRequestStarted: (key) => place.isFree && reactions.offer({ kind: 'chat-request-started', key }),
    onDesktopRequestReady: (key) => reactions.withdraw({ kind: 'chat-request-started', key }),
  });
  const [replies] = useState(() => new PetReplies({ api: petApi, bubbles, conversation }));
  const profile = useLive(
    () =>
      new PetProfile({
        api: petApi,
        onNewIdentity(profile) {
          reactions.interrupt();
          replies.greetAs(profile);
          introduceIfPossible(conversation).catch(() => {});
        },
      }),
  );
  const reminders = useLive(
    () =>
      new ReminderDeliveries({
        api: petApi,
        onCreated: (key) => reactions.offer({ kind: 'reminder-created', key }),
        onCompleted: (key) => reactions.offer({ kind: 'reminder-completed', key }),
      }),
  );
  const feedback = useLive(
    () =>
      new ProactiveFeedback({
        api: petApi,
        clock: systemClock,
        close(promptId) {
          const key = promptKey(promptId);
          bubbles.dismissActiveIfSource(key);
          // The question may have been folded into its button since it was disliked.
          if (bubbles.compactProactive?.descriptor.sourceKey === key) bubbles.dismissCompact();
        },
      }),
  );
  const notices = useLive(() => new PendingNotices(systemClock));
  const update = useLive(() => new MainValue({ ask: petApi.getUpdateStatus, listen: petApi.onUpdateStatus }));
  useEffect(() => {
    const news = new AgentNews({
      api: petApi,
      isFree: () => place.isFree,
      react: reactions.offer,
      show: bubbles.show,
      note: (events) => notices.add(events),
      dropOutdated: (changes) => notices.dropOutdated(changes),
    });
    return news.start();
  }, [place, bubbles, notices, reactions]);
  return { bubbles, conversation, reminders, feedback, replies, profile, reactions, notices, update };
}

/** Without a model the pet cannot introduce itself, and only the last reply is forgotten. */
async function introduceIfPossible(conversation: DesktopConversation): Promise<void> {
  const config = await petApi.getConfig();
  if (conversation.state.status !== 'idle' && !conversation.isIntroducing) return;
  if (hasModel(config)) conversation.introduce();
  else conversation.reset();
}

/** Starts `PetSpeech`, which decides what the pet says. */
export function useSpeaking(voice: Voice, { place, card, pet }: Pick<PetSpeechGiven, 'place' | 'card' | 'pet'>): void {
  const [speech] = useState(() => {
    const { bubbles, conversation, reminders, notices, profile, update, reactions, replies } = voice;
    return new PetSpeech(
      { bubbles, conversation, reminders, notices, profile, update, reactions, place, card, pet },
      { replies, teller: new NoticeTeller(notices, bubbles) },
    );
  });
  useEffect(() => speech.start(), [speech]);
}
