import type { ShakeReactionId } from '../../../../shared/interactionPacks.ts';
import type { CharacterRendererProfile } from '../../kit/characterResources.ts';
import { Stroke } from '../petLongPressModes/Stroke.tsx';
import './shakeDecorations.css';

const Picture = ({ name, url }: { name: string; url: string }) => (
  <img className={`pet-shake-${name}`} src={url} alt="" draggable={false} />
);

/** Drawn over the character, which is 155 pixels wide and high. */
const sketches = {
  dizzy: (
    <>
      <Stroke d="M34 34a44 11 0 1 0 88 0a44 11 0 1 0 -88 0Z" width={1.5} colour="#ffffffb0" />
      {[0, 1, 2].map((dot) => (
        <path
          key={dot}
          className="pet-shake-orbit"
          d="M0 -6.500L1.9 -2L6.5 -1.600L3 1.500L4.1 6.200L0 3.700L-4.1 6.200L-3 1.500L-6.5 -1.600L-1.9 -2Z"
        />
      ))}
    </>
  ),
  bubbles: [
    [50, 34, 7],
    [104, 28, 9],
    [78, 16, 6],
    [122, 46, 5],
  ].map(([x, y, r]) => (
    <g key={x} className="pet-shake-bubble">
      <circle cx={x} cy={y} r={r} />
      <path d={`M${x! - r! * 0.5} ${y! - r! * 0.1}a${r! * 0.55} ${r! * 0.55} 0 0 1 ${r! * 0.4} ${-r! * 0.45}`} />
    </g>
  )),
  wobble: (
    <>
      <path className="pet-shake-sweat" d="M130 40c5 7 7 10 7 14a7 7 0 0 1-14 0c0-4 2-7 7-14Z" />
      <g className="pet-shake-effort">
        <Stroke d="M24 46l-9 -8" width={3} />
        <Stroke d="M18 60l-12 -2" width={3} />
      </g>
    </>
  ),
  lost: (
    <>
      <g className="pet-shake-question">
        <Stroke d="M116 18c0-13 20-13 20 0c0 8-10 8-10 16M126 44v0.1" width={5} />
      </g>
      {[46, 66].map((x, step) => (
        <ellipse key={x} className="pet-shake-footprint" cx={x} cy={136 + 5 * step} rx="6" ry="3.2" />
      ))}
    </>
  ),
};

interface ShakeDecorationsProps {
  reaction: ShakeReactionId;
  profile: CharacterRendererProfile;
}

/** Stars, bubbles and the like, which show the pet's reaction to a shake. */
export function ShakeDecorations({ reaction, profile }: ShakeDecorationsProps) {
  if (reaction === 'feign') return <Picture name="peek" url={profile.feignPeekUrl} />;
  if (reaction === 'echo') {
    return ['far', 'near'].map((copy) => <Picture key={copy} name={`echo-${copy}`} url={profile.neutralUrl} />);
  }
  return (
    <svg className="pet-shake-sketch" viewBox="0 0 155 155" aria-hidden="true">
      {sketches[reaction]}
    </svg>
  );
}
