import './pet.css';
import { type PointerEvent, useEffect, useState } from 'react';
import { characterInsets } from '../../../shared/characterPlace.ts';
import { petTexts } from '../../../shared/i18n/pet.ts';
import { petNameIn } from '../../../shared/values.ts';
import { useLanguage } from '../kit/language.tsx';
import { usePart } from '../kit/live.ts';
import { useReminderProposalFlow } from '../kit/reminders/reminderProposalFlow.ts';
import { ChatField } from './composer/ChatField.tsx';
import { useComposer } from './composer/composer.ts';
import { passthroughModeOf, useMousePassthrough } from './gestures/mousePassthrough.ts';
import { useHand } from './gestures/useHand.ts';
import { PetFigure } from './PetFigure.tsx';
import { PetRoot } from './PetRoot.tsx';
import { PetStage } from './PetStage.tsx';
import { useBusyReport, useComposerMode, useContextMenu, useRoomForWords } from './pageEffects.ts';
import { usePetPlace } from './petPlace.ts';
import { usePromptReaction } from './reactions/usePromptReaction.ts';
import { isInFrontOf, isUrgent, promptKey } from './speech/petSpeech.ts';
import { ReminderCard } from './speech/ReminderCard.tsx';
import { SpokenWords } from './speech/SpokenWords.tsx';
import { useSpeaking, useVoice } from './speech/useVoice.ts';
import { useDockPatrol } from './timing/useDockPatrol.ts';
import { useDropTargetBounds } from './timing/useDropTargetBounds.ts';
import { useFileDrop } from './useFileDrop.ts';
import { useJoinedRefs } from './useJoinedRefs.ts';

/** A press beside all of these closes the composer. */
const keepsComposerOpen = '.dock, .bubble, .bubble-compact-wrap, .docked-reminder-card, .pet-reminder-card, .pet-drag';

/** The pet's page: the character, its speech bubbles and the chat field. */
export function PetApp() {
  const { language } = useLanguage();
  const texts = petTexts[language];
  const place = usePetPlace();
  const voice = useVoice(place);
  const { bubbles, conversation, reminders, replies, profile, reactions } = voice;
  const { characterId, petName, dockMode } = profile.state;
  const { status, proactivePrompt } = conversation.state;
  const composer = useComposer();
  const card = useReminderProposalFlow(conversation.send);
  const fileDrop = useFileDrop(replies);
  const isNeeded = fileDrop.isActive || card.isOpen || reminders.first !== undefined;
  const hand = useHand({ place, voice, composer, isNeeded });
  const { pet, isHeld, hasMoved, isPlaying, isInteractive } = hand;
  const [isWriting, setWriting] = useState(false);

  // At an edge of the screen only urgent bubbles are shown.
  const shown = bubbles.active && place.state && (place.isFree || isUrgent(bubbles.active)) ? bubbles.active : null;
  const hasCard = card.isOpen || card.state.created !== null;
  const isCardBehind = shown !== null && isInFrontOf(card.state, shown);
  const isTalking = shown !== null || hasCard;
  // The hint for dropped files takes the place of the field.
  const hasChatField = !place.isDocked && conversation.state.available && !fileDrop.isActive;
  const isActing = isHeld || isPlaying || fileDrop.isActive || reactions.request !== null;
  const isRevealed = isTalking || isActing || (hasChatField && composer.visual === 'composer');
  const reveal = isRevealed ? 'revealed' : hand.isHovering ? 'noticing' : 'peeking';
  const isResting = reveal === 'peeking' && !hand.isShaken && !reminders.first && status === 'idle';
  const isWalking = useDockPatrol({
    docked: place.isDocked,
    eligible: place.layout === 'compact' && isResting,
    touches: hand.touches,
  });
  const isOnPatrol = isWalking || place.state?.patrolling === true;
  const isPromptShown = proactivePrompt && shown?.descriptor.sourceKey === promptKey(proactivePrompt.id);

  useSpeaking(voice, { place, card, pet });
  usePromptReaction(reactions, isInteractive && isPromptShown ? proactivePrompt : null);
  useComposerMode(composer, { dockMode, hasMoved, isDocked: place.isDocked });
  useRoomForWords({ isTalking: isTalking && !hasMoved, isFixed: isHeld || isPlaying });
  useBusyReport({
    dragging: isHeld || fileDrop.isActive,
    composing: isWriting,
    modal: card.isOpen,
    docked: !place.isFree,
  });
  useContextMenu();
  useMousePassthrough(!card.isOpen, usePart(pet, passthroughModeOf));
  const dropTarget = useDropTargetBounds();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these moves the character
  useEffect(dropTarget.retrack, [characterId, reveal, place.edge, place.layout]);

  const say = async (text: string) => {
    const isTaken = await card.route(text);
    const { error } = card.state;
    if (error && !card.isOpen) replies.reportFailure(error);
    return isTaken;
  };
  const onPointerDownAnywhere = ({ target }: PointerEvent) => {
    if (!(target instanceof Element)) return;
    if (!target.closest('.pet-drag')) hand.forgetTap();
    if (!target.closest(keepsComposerOpen)) composer.close();
  };

  return (
    <PetRoot
      {...{ pet, place, profile, isRevealed, isOnPatrol }}
      isFileDropActive={fileDrop.isActive}
      onPointerDown={onPointerDownAnywhere}
    >
      {hasCard && <ReminderCard flow={card} language={language} isBehind={isCardBehind} />}
      <SpokenWords
        {...voice}
        language={language}
        isDocked={place.isDocked}
        shown={hasCard && !isCardBehind ? null : shown}
      />
      <PetFigure
        ref={useJoinedRefs(dropTarget.ref, fileDrop.ref)}
        {...{ pet, characterId, reveal }}
        isKnown={profile.state.isLoaded}
        liftEnabled={hand.liftEnabled}
        hint={fileDrop.isActive ? texts.desktopArchiveDropHint : null}
        place={characterInsets(place.edge, place.layout, reveal, characterId)}
        life={{
          status: !isInteractive ? 'idle' : status === 'streaming' ? 'talking' : status,
          docked: place.isDocked,
          dockedPatrolling: isOnPatrol,
          alt: texts.petImageAlt,
          tapNonce: hand.taps,
          // A sticker waits until the pet is back from its game.
          reactionRequest: isPlaying ? null : reactions.request,
          onReactionFinish: reactions.finish,
        }}
        {...hand.bindings}
      />
      <PetStage {...{ pet, characterId, language }} />
      <ChatField
        isOffered={hasChatField}
        {...{ composer, language }}
        petName={petNameIn(language, characterId, petName)}
        isBusy={card.isOpen || status === 'thinking' || status === 'streaming'}
        onSend={say}
        onFocusChange={setWriting}
      />
    </PetRoot>
  );
}
