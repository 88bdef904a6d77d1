import { type ComponentProps, type MouseEventHandler, memo, type PointerEventHandler, type Ref } from 'react';
import type { Insets, Reveal } from '../../../shared/characterPlace.ts';
import type { CharacterId } from '../../../shared/values.ts';
import { usePart } from '../kit/live.ts';
import { CharacterView } from './character/CharacterView.tsx';
import { useReadyCharacter } from './character/useReadyCharacter.ts';
import type { PetInteractions } from './gestures/petInteractions.ts';
import { inkOf } from './petLongPressModes/sceneValues.ts';
import { TossHoldOverlay } from './petLongPressModes/toss/TossHoldOverlay.tsx';

interface PetFigureProps {
  pet: PetInteractions;
  characterId: CharacterId;
  /** False until the profile is loaded: `characterId` is the default character until then. */
  isKnown: boolean;
  place: Insets;
  reveal: Reveal;
  /** A long press lifts the pet. */
  liftEnabled: boolean;
  /** Shown while files are held over the character. */
  hint: string | null;
  /** Everything about the character that does not come from gestures. */
  life: Pick<
    ComponentProps<typeof CharacterView>,
    'status' | 'docked' | 'dockedPatrolling' | 'alt' | 'tapNonce' | 'reactionRequest' | 'onReactionFinish'
  >;
  ref?: Ref<HTMLDivElement>;
  onClick?: MouseEventHandler;
  onPointerDown?: PointerEventHandler<HTMLElement>;
  onPointerEnter?: PointerEventHandler;
  onPointerLeave?: PointerEventHandler;
  onLostPointerCapture?: PointerEventHandler;
  onAuxClick?: MouseEventHandler;
}

/** Memoized, since every word of a reply renders the page. */
const Character = memo(CharacterView);

const reports: Partial<ComponentProps<typeof CharacterView>> = {
  onReady: () => console.info('原创角色已加载 ✓'),
  onError: (error) => console.error('原创角色加载失败：', error),
  onReactionError: ({ id }) => console.error('语义反应资源加载失败：', id),
};

/** The character, with the gestures and effects that play in its own small window. */
export function PetFigure(props: PetFigureProps) {
  const { pet, characterId, isKnown, place, reveal, liftEnabled, hint, life, ...element } = props;
  const dragging = usePart(pet, (state) => state.dragging);
  const gesturePhase = usePart(pet, (state) => state.gesturePhase);
  const dragLean = usePart(pet, (state) => state.dragLean);
  const liftAngleDeg = usePart(pet, (state) => state.liftAngleDeg);
  const tossVisual = usePart(pet, (state) => state.tossVisual);
  const shake = usePart(pet, (state) => state.shake);
  const isCarried = usePart(pet, (state) => state.gesturePhase === 'lifted' && state.longPressMode === 'toss');
  const { shown, hasCome } = useReadyCharacter(characterId, isKnown);
  const scene = usePart(pet, (state) => (state.scene?.isLocal ? state.scene : null));
  return (
    <div
      className="pet-drag"
      data-reveal={reveal}
      data-is-played={scene !== null}
      style={{ ...place, '--ink': inkOf(characterId) }}
      {...element}
    >
      {hint && <span className="pet-drop-hint">{hint}</span>}
      <TossHoldOverlay
        pressing={liftEnabled && gesturePhase === 'pressing'}
        lifted={isCarried}
        tossPhase={tossVisual.phase}
      />
      <div className="pet-view" style={hasCome ? undefined : { visibility: 'hidden' }}>
        <Character
          key={shown.characterId}
          {...life}
          {...reports}
          {...shown}
          dragging={dragging}
          dragLean={dragLean}
          manipulationLifted={isCarried}
          manipulationAngleDeg={liftAngleDeg}
          tossVisual={tossVisual}
          shake={shake}
        />
      </div>
      {scene?.draw(characterId, '')}
    </div>
  );
}
