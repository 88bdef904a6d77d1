import type { TossVisualState } from '../../../shared/petWindow.ts';
import type { CharacterId } from '../../../shared/values.ts';
import { neutralUrlOf } from './petLongPressModes/sceneValues.ts';
import { resolveTossRenderProfile } from './petLongPressModes/toss/tossRenderProfile.ts';

interface StandInCharacterProps {
  characterId: CharacterId;
  dragLean: number;
  manipulationLifted: boolean;
  manipulationAngleDeg: number;
  tossVisual: TossVisualState;
}

/** The still picture of the character. */
export function StandInCharacter(props: StandInCharacterProps) {
  const { characterId, dragLean, manipulationLifted, manipulationAngleDeg, tossVisual } = props;
  const isFlying = tossVisual.phase !== 'idle' && tossVisual.phase !== 'lifted';
  const angle = manipulationLifted && !isFlying ? manipulationAngleDeg : tossVisual.rotationDeg;
  const { scale, opacity, visibleFraction, entrySide } = tossVisual;
  const profile = resolveTossRenderProfile(characterId, scale, opacity, angle, visibleFraction, entrySide);
  const { top, right, bottom, left } = profile.clipInset;
  return (
    <img
      src={neutralUrlOf(characterId)}
      alt=""
      draggable={false}
      style={{
        display: 'block',
        width: '100%',
        opacity: profile.opacity,
        clipPath: top + right + bottom + left > 0 ? `inset(${top}% ${right}% ${bottom}% ${left}%)` : 'none',
        transform: `rotate(${profile.rotationDeg + 5 * dragLean}deg) scale(${profile.uniformScale})`,
        transformOrigin: profile.transformOrigin,
      }}
    />
  );
}
