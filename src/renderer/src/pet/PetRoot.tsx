import type { ComponentProps } from 'react';
import { longPressModeIds } from '../../../shared/interactionPacks.ts';
import { usePart } from '../kit/live.ts';
import type { PetInteractions } from './gestures/petInteractions.ts';
import type { PetPlace } from './petPlace.ts';
import type { PetProfile } from './petProfile.ts';

interface PetRootProps extends ComponentProps<'div'> {
  pet: PetInteractions;
  place: PetPlace;
  profile: PetProfile;
  isRevealed: boolean;
  isOnPatrol: boolean;
  isFileDropActive: boolean;
}

/** The outermost element. Its data attributes tell the style sheets what the pet is doing. */
export function PetRoot({ pet, place, profile, isRevealed, isOnPatrol, isFileDropActive, ...rest }: PetRootProps) {
  const { interactionPacks, characterId } = profile.state;
  const isHeld = usePart(pet, (state) => state.dragging);
  const gesturePhase = usePart(pet, (state) => state.gesturePhase);
  const longPressMode = usePart(pet, (state) => state.longPressMode);
  const tossPhase = usePart(pet, (state) => state.tossVisual.phase);
  const scenePhase = usePart(pet, (state) => state.scene?.phase ?? 'idle');
  const shake = usePart(pet, (state) => state.shake);
  const scenePhases = longPressModeIds
    .filter((id) => id !== 'toss')
    .map((id) => [`data-pet-${id}-phase`, id === longPressMode ? scenePhase : 'idle']);
  return (
    <div
      {...rest}
      className="pet-root"
      data-window-layout={place.layout}
      data-dock-edge={place.edge}
      data-character-id={characterId}
      data-pet-revealed={isRevealed}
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
      data-dock-patrol={isOnPatrol}
      data-file-drop-active={isFileDropActive}
    />
  );
}
