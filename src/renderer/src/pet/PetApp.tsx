import { useEffect, useState } from 'react';
import {
  defaultInteractionPackRegistry,
  type InteractionPackRegistry,
  longPressModeIds,
} from '../../../shared/interactionPacks.ts';
import type { PetWindowState } from '../../../shared/petWindow.ts';
import { type CharacterId, defaultCharacterId, type Language } from '../../../shared/values.ts';
import { characterPlace } from './characterPlace.ts';
import { passthroughModeOf, useMousePassthrough } from './gestures/mousePassthrough.ts';
import { usePetInteractions, usePetState } from './gestures/usePetInteractions.ts';
import { PetFigure } from './PetFigure.tsx';
import { PetStage } from './PetStage.tsx';
import { petApi } from './petApi.ts';
import { useDockPatrol } from './timing/useDockPatrol.ts';
import { useDropTargetBounds } from './timing/useDropTargetBounds.ts';
import './pet.css';

/** What the page knows of the pet before the application has answered. */
const unknownPet = {
  characterId: defaultCharacterId as CharacterId,
  tossEnabled: false,
  interactionPacks: defaultInteractionPackRegistry as InteractionPackRegistry,
  language: 'zh' as Language,
};

function usePetIdentity() {
  const [identity, setIdentity] = useState(unknownPet);
  useEffect(() => {
    const change = (changes: Partial<typeof unknownPet>) => setIdentity((known) => ({ ...known, ...changes }));
    petApi.getConfig().then(
      ({ activeCharacterId, petTossEnabled, interactionPacks = defaultInteractionPackRegistry, effectiveLanguage }) =>
        change({
          characterId: activeCharacterId,
          tossEnabled: petTossEnabled,
          interactionPacks,
          language: effectiveLanguage,
        }),
      () => {},
    );
    const ends = [
      petApi.onActiveCharacterChanged(({ characterId }) => change({ characterId })),
      petApi.onPetTossEnabledChanged((tossEnabled) => change({ tossEnabled })),
      petApi.onLanguageChanged(({ effective }) => change({ language: effective })),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return identity;
}

function usePetWindowState(): PetWindowState {
  const [state, setState] = useState<PetWindowState>({ layout: 'compact', edge: 'free', patrolling: false });
  useEffect(() => {
    petApi.getPetWindowState().then(setState, () => {});
    return petApi.onPetWindowStateChanged(setState);
  }, []);
  return state;
}

export function PetApp() {
  const { characterId, tossEnabled, interactionPacks, language } = usePetIdentity();
  const { edge, layout, patrolling } = usePetWindowState();
  const [isHovered, setHovered] = useState(false);
  const { pet, bindings } = usePetInteractions({
    liftEnabled: tossEnabled,
    shakeEnabled: tossEnabled,
    interactionPacks,
  });
  const isHeld = usePetState(pet, (state) => state.dragging);
  const gesturePhase = usePetState(pet, (state) => state.gesturePhase);
  const longPressMode = usePetState(pet, (state) => state.longPressMode);
  const tossPhase = usePetState(pet, (state) => state.tossVisual.phase);
  const scenePhase = usePetState(pet, (state) => state.scene?.phase ?? 'idle');
  const shake = usePetState(pet, (state) => state.shake);
  useMousePassthrough(true, usePetState(pet, passthroughModeOf));
  const isResting = !isHovered && !isHeld && shake.phase === 'idle';
  const patrol = useDockPatrol({ docked: edge !== 'free', eligible: layout === 'compact' && isResting });
  const dropTarget = useDropTargetBounds();

  const reveal =
    isHeld || scenePhase !== 'idle' || tossPhase !== 'idle' ? 'revealed' : isHovered ? 'noticing' : 'peeking';
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these moves the character
  useEffect(dropTarget.retrack, [characterId, reveal, edge, layout]);
  const scenePhases = longPressModeIds
    .filter((id) => id !== 'toss')
    .map((id) => [`data-pet-${id}-phase`, id === longPressMode ? scenePhase : 'idle']);
  return (
    <div
      className="pet-root"
      data-window-layout={layout}
      data-dock-edge={edge}
      data-character-id={characterId}
      data-pet-revealed={reveal === 'revealed'}
      data-window-dragging={isHeld}
      data-pet-gesture-phase={gesturePhase}
      data-pet-lifted={gesturePhase === 'lifted'}
      data-long-press-mode={longPressMode}
      data-pet-toss-phase={tossPhase}
      {...Object.fromEntries(scenePhases)}
      data-pet-shake-phase={shake.phase}
      data-pet-shake-reaction={shake.reaction}
      data-pet-shake-source={shake.sourceWasLifted ? 'lifted' : 'ordinary'}
      data-interaction-pack-provider={interactionPacks.providerId}
      data-interaction-pack-long-press-count={interactionPacks.longPressModes.length}
      data-interaction-pack-shake-count={interactionPacks.shakeReactions.length}
      data-dock-patrol={patrolling || patrol.active}
    >
      <PetFigure
        ref={dropTarget.ref}
        pet={pet}
        characterId={characterId}
        reveal={reveal}
        place={characterPlace({ edge, layout, characterId, reveal, isHeld })}
        {...bindings}
        onPointerEnter={() => {
          setHovered(true);
          patrol.noteInteraction();
        }}
        onPointerLeave={() => setHovered(false)}
        onPointerDown={(event) => {
          patrol.noteInteraction();
          bindings.onPointerDown(event);
        }}
      />
      <PetStage pet={pet} characterId={characterId} language={language} />
    </div>
  );
}
