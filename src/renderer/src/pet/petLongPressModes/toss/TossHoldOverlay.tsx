/*
 * Draws both carrying hands and, during a press, the progress ring. All of it follows from the
 * props, and the two hands get the same flags so that they act as one.
 */
import type { TossPhase } from '../../../../../shared/petWindow.ts';
import './TossHoldOverlay.css';
import { TossHand } from './TossHand.tsx';

interface TossHoldOverlayProps {
  pressing: boolean;
  lifted: boolean;
  tossPhase: TossPhase;
}

/** A ring that fills during a long press, and the hands that carry the lifted pet. */
export function TossHoldOverlay({ pressing, lifted, tossPhase }: TossHoldOverlayProps) {
  const releasing = tossPhase === 'outbound';
  // The hands stay visible during the outbound phase even when the pet no longer counts as lifted.
  const hand = { visible: lifted || releasing, releasing };
  // The ring exists only while pressing, so each new press mounts a fresh one.
  return (
    <>
      <TossHand layer="back" {...hand} />
      <TossHand layer="front" {...hand} />
      {pressing && (
        <svg className="pet-toss-hold-progress" viewBox="0 0 40 40" aria-hidden="true">
          <circle className="pet-toss-hold-track" cx="20" cy="20" r="15.5" />
          <circle className="pet-toss-hold-outline" cx="20" cy="20" r="15.5" />
          <circle className="pet-toss-hold-value" cx="20" cy="20" r="15.5" />
        </svg>
      )}
    </>
  );
}
