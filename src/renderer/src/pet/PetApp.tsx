import './pet.css';
import { type PointerEvent, useCallback, useEffect, useState } from 'react';
import { petTexts } from '../../../shared/i18n/pet.ts';
import { useLanguage } from '../kit/language.tsx';
import { ReminderProposalCard } from '../kit/reminders/ReminderProposalCard.tsx';
import { useReminderProposalFlow } from '../kit/reminders/useReminderProposalFlow.ts';
import { characterPlace } from './characterPlace.ts';
import { Dock } from './composer/Dock.tsx';
import { useDockComposer } from './composer/useDockComposer.ts';
import { passthroughModeOf, useMousePassthrough } from './gestures/mousePassthrough.ts';
import { quickRepressWindowMs } from './gestures/quickTap.ts';
import { isAtPlay, usePetInteractions, usePetState } from './gestures/usePetInteractions.ts';
import { PetFigure } from './PetFigure.tsx';
import { PetRoot } from './PetRoot.tsx';
import { PetStage } from './PetStage.tsx';
import { petApi } from './petApi.ts';
import { usePetPlace } from './petPlace.ts';
import { usePromptReaction } from './reactions/usePromptReaction.ts';
import { isUrgent, promptKey } from './speech/petSpeech.ts';
import { SpokenWords } from './speech/SpokenWords.tsx';
import { useSpeaking, useVoice } from './speech/useVoice.ts';
import { useDeferredAction } from './timing/useDeferredAction.ts';
import { useDockPatrol } from './timing/useDockPatrol.ts';
import { useDropTargetBounds } from './timing/useDropTargetBounds.ts';
import { useFileDrop } from './useFileDrop.ts';
import { useComposerManners, useProactiveManners, useRoomForWords } from './useManners.ts';

/** Whoever presses beside all of these is done talking. */
const partsOfTheTalk = '.dock, .bubble, .bubble-compact-wrap, .docked-reminder-card, .pet-drag';

/** The whole pet: what it says, how it is spoken to, and what a hand can do with it. */
export function PetApp() {
  const { language } = useLanguage();
  const texts = petTexts[language];
  const place = usePetPlace();
  const voice = useVoice(place);
  const { bubbles, conversation, reminders, replies, profile, reactions } = voice;
  const { characterId, petName, dockMode, tossEnabled, interactionPacks } = profile.state;
  const composer = useDockComposer();
  const card = useReminderProposalFlow(conversation.send);
  const fileDrop = useFileDrop(replies);
  const liftEnabled = tossEnabled && !fileDrop.isActive && !reminders.first && !card.isOpen;
  const { pet, bindings } = usePetInteractions({ liftEnabled, shakeEnabled: tossEnabled, interactionPacks });
  const isHeld = usePetState(pet, ({ dragging }) => dragging);
  const hasMoved = usePetState(pet, ({ moved }) => moved);
  const isPlaying = usePetState(pet, isAtPlay);
  const isShaken = usePetState(pet, ({ shake }) => shake.phase !== 'idle');
  const [isHovered, setHovered] = useState(false);
  const [isWriting, setWriting] = useState(false);
  const [tapNonce, setTapNonce] = useState(0);

  const isInteractive = place.isFree && !isPlaying;
  const shown = bubbles.active && place.state && (place.isFree || isUrgent(bubbles.active)) ? bubbles.active : null;
  const isTalking = shown !== null || card.isOpen;
  const hasDock = !place.isDocked && conversation.state.available;
  const isRevealed =
    isTalking ||
    isHeld ||
    isPlaying ||
    fileDrop.isActive ||
    reactions.request !== null ||
    (hasDock && composer.visual === 'composer');
  const reveal = isRevealed ? 'revealed' : isHovered ? 'noticing' : 'peeking';
  const { status, proactivePrompt } = conversation.state;
  const isPromptShown = proactivePrompt && shown?.descriptor.sourceKey === promptKey(proactivePrompt.id);
  const isResting = reveal === 'peeking' && !isShaken && !reminders.first && status === 'idle';
  const patrol = useDockPatrol({ docked: place.isDocked, eligible: place.layout === 'compact' && isResting });
  const isOnPatrol = patrol.active || place.state?.patrolling === true;

  useSpeaking(voice, {
    language,
    edge: place.state?.edge ?? null,
    isInteractive,
    isDistracted: card.isOpen || reactions.request !== null,
  });
  usePromptReaction(reactions, isInteractive && isPromptShown ? proactivePrompt : null);
  useEffect(() => {
    if (place.isDocked) reactions.interrupt();
  }, [reactions, place.isDocked]);
  useComposerManners(composer, { dockMode, hasMoved, isDocked: place.isDocked });
  useRoomForWords({ isTalking: isTalking && !hasMoved, isFixed: isHeld || isPlaying });
  useProactiveManners({
    dragging: isHeld || fileDrop.isActive,
    composing: isWriting,
    modal: card.isOpen,
    docked: !place.isFree,
  });
  useMousePassthrough(!card.isOpen, usePetState(pet, passthroughModeOf));
  const dropTarget = useDropTargetBounds();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these moves the character
  useEffect(dropTarget.retrack, [characterId, isRevealed, isHovered, place.edge, place.layout]);

  const character = useCallback(
    (element: HTMLDivElement | null) => {
      const ends = [dropTarget.ref(element), fileDrop.ref(element)];
      return () => {
        for (const end of ends) end?.();
      };
    },
    [dropTarget.ref, fileDrop.ref],
  );
  const tap = useDeferredAction(() => isInteractive && replies.answerTap(composer), quickRepressWindowMs);
  const say = async (text: string) => {
    const isTaken = await card.route(text);
    const { error } = card.state;
    if (error && !card.isOpen) replies.reportFailure(error);
    return isTaken;
  };
  const onPointerDownAnywhere = ({ target }: PointerEvent) => {
    if (!(target instanceof Element)) return;
    if (!target.closest('.pet-drag')) tap.cancel();
    if (!target.closest(partsOfTheTalk)) composer.close();
  };

  return (
    <PetRoot
      {...{ pet, place, profile, isRevealed }}
      isOnPatrol={isOnPatrol}
      isFileDropActive={fileDrop.isActive}
      onPointerDown={onPointerDownAnywhere}
      onContextMenu={(event) => {
        event.preventDefault();
        petApi.showContextMenu();
      }}
    >
      {card.isOpen && (
        <div className="pet-reminder-card">
          <ReminderProposalCard
            {...card.state}
            language={language}
            onUpdate={card.update}
            onConfirm={card.confirm}
            onSendAsChat={card.sendAsChat}
            onDiscard={card.discard}
            onCloseCreated={card.closeCreated}
          />
        </div>
      )}
      <SpokenWords {...voice} language={language} isDocked={place.isDocked} shown={shown} />
      <PetFigure
        ref={character}
        pet={pet}
        characterId={characterId}
        hint={fileDrop.isActive ? texts.desktopArchiveDropHint : null}
        reveal={reveal}
        place={characterPlace({ edge: place.edge, layout: place.layout, characterId, reveal, isHeld })}
        life={{
          status: !isInteractive ? 'idle' : status === 'streaming' ? 'talking' : status,
          docked: place.isDocked,
          dockedPatrolling: isOnPatrol,
          alt: texts.petImageAlt,
          tapNonce,
          reactionRequest: reactions.request,
          onReactionFinish: reactions.finish,
        }}
        {...bindings}
        onClick={() => {
          if (isShaken || pet.didMove() || pet.didActivateLift()) return;
          reactions.interrupt();
          setTapNonce((nonce) => nonce + 1);
          patrol.noteInteraction();
          tap.schedule(liftEnabled);
        }}
        onPointerEnter={() => {
          setHovered(true);
          patrol.noteInteraction();
        }}
        onPointerLeave={() => setHovered(false)}
        onPointerDown={(event) => {
          tap.cancel();
          reactions.interrupt();
          patrol.noteInteraction();
          const isQuick = bindings.onPointerDown(event);
          if (isQuick && bubbles.active?.descriptor.kind === 'tap') bubbles.dismissActive();
        }}
      />
      <PetStage pet={pet} characterId={characterId} language={language} />
      {hasDock && (
        <Dock
          composer={composer}
          language={language}
          petName={petName}
          disabled={card.isOpen || status === 'thinking' || status === 'streaming'}
          onSend={say}
          onFocusChange={setWriting}
        />
      )}
    </PetRoot>
  );
}
