import type { MouseEventHandler, PointerEventHandler, Ref } from 'react';
import type { CharacterId } from '../../../shared/values.ts';
import type { characterPlace, Reveal } from './characterPlace.ts';
import type { PetInteractions } from './gestures/petInteractions.ts';
import { usePetState } from './gestures/usePetInteractions.ts';
import { inkOf } from './petLongPressModes/sceneValues.ts';
import { TossHoldOverlay } from './petLongPressModes/toss/TossHoldOverlay.tsx';
import { StandInCharacter } from './StandInCharacter.tsx';

interface PetFigureProps {
  pet: PetInteractions;
  characterId: CharacterId;
  place: ReturnType<typeof characterPlace>;
  reveal: Reveal;
  ref?: Ref<HTMLDivElement>;
  onClick?: MouseEventHandler;
  onPointerDown?: PointerEventHandler<HTMLElement>;
  onPointerEnter?: PointerEventHandler;
  onPointerLeave?: PointerEventHandler;
  onLostPointerCapture?: PointerEventHandler;
  onAuxClick?: MouseEventHandler;
}

/** The character in its own window, with everything that is done to it there. */
export function PetFigure({ pet, characterId, place, reveal, ...element }: PetFigureProps) {
  const { gesturePhase, longPressMode, tossVisual, scene, dragLean, liftAngleDeg } = usePetState(pet, (state) => state);
  const isCarried = gesturePhase === 'lifted' && longPressMode === 'toss';
  const isPlayedHere = scene !== null && longPressMode === 'wind-up';
  return (
    <div
      className="pet-drag"
      data-reveal={reveal}
      data-is-played={isPlayedHere}
      style={{ ...place, '--ink': inkOf(characterId) }}
      {...element}
    >
      <TossHoldOverlay pressing={gesturePhase === 'pressing'} lifted={isCarried} tossPhase={tossVisual.phase} />
      <div className="pet-view">
        <StandInCharacter
          characterId={characterId}
          dragLean={dragLean}
          manipulationLifted={isCarried}
          manipulationAngleDeg={liftAngleDeg}
          tossVisual={tossVisual}
        />
      </div>
      {isPlayedHere && scene.draw(characterId, '')}
    </div>
  );
}
