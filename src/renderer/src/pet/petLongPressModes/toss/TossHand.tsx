/*
 * Draws one hand as an SVG of cuff, palm and finger lines. It holds no state: the layer picks a
 * class name, and the two flags are passed to the stylesheet as data attributes.
 */
import './TossHand.css';

interface TossHandProps {
  layer: 'back' | 'front';
  visible: boolean;
  releasing: boolean;
}

/** One of the two hands that carry the pet, behind it or in front of it. */
export function TossHand({ layer, visible, releasing }: TossHandProps) {
  // React writes false data attributes out as "false", so style rules must compare the value, not
  // just test for the attribute.
  return (
    <svg
      className={`pet-toss-hand pet-toss-hand-${layer}`}
      viewBox="-30 -50 60 70"
      aria-hidden="true"
      data-visible={visible}
      data-releasing={releasing}
    >
      <path
        className="pet-toss-cuff"
        d="M-16 -27 C-23 -29 -23 -41 -15 -42 Q0 -46 15 -42 C23 -41 23 -29 16 -27 Q0 -22 -16 -27 Z"
      />
      <path
        className="pet-toss-palm"
        d="M-15 -30 C-24 -26 -23 -14 -21 -6 V4 a6.5 6.5 0 0 0 13 0 V8 a6.5 6.5 0 0 0 13 0 V3 a6.5 6.5 0 0 0 13 0 V-10 C20 -20 19 -28 13 -30 Q0 -26 -15 -30 Z"
      />
      <path className="pet-toss-fingers" d="M-8 4 V-7 M5 4 V-7" />
    </svg>
  );
}
