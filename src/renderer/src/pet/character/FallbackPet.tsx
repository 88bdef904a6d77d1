import { useEffect, useRef } from 'react';
import { pageTime } from '../pageTime.ts';
import { edgeTurnOf } from './edgeTurn.ts';
import './fallbackPet.css';
import { playMoves, standInMoves } from './moves.ts';

interface FallbackPetProps {
  status: keyof typeof standInMoves;
  reducedMotion: boolean;
}

/** A pet drawn by the page itself, for when the character's picture cannot be loaded. */
export function FallbackPet({ status, reducedMotion }: FallbackPetProps) {
  const figure = useRef<SVGSVGElement>(null);
  useEffect(() => {
    const look = ({ clientX, clientY }: PointerEvent) => {
      if (!figure.current) return;
      const { left, top, width, height } = figure.current.getBoundingClientRect();
      const angle = Math.atan2(clientY - top - height / 2, clientX - left - width / 2);
      const { mirrored, upsideDown } = edgeTurnOf(figure.current);
      const [right, down] = [mirrored ? -3 : 3, upsideDown ? -3 : 3];
      figure.current.style.setProperty('--look-x', `${(right * Math.cos(angle)).toFixed(1)}px`);
      figure.current.style.setProperty('--look-y', `${(down * Math.sin(angle)).toFixed(1)}px`);
    };
    addEventListener('pointermove', look);
    return () => removeEventListener('pointermove', look);
  }, []);
  useEffect(() => {
    if (!reducedMotion && figure.current) return playMoves(figure.current, standInMoves[status], pageTime);
  }, [status, reducedMotion]);
  return (
    <svg
      ref={figure}
      className={`pet pet-${status}${reducedMotion ? ' pet-reduced-motion' : ''}`}
      viewBox="0 0 130 130"
      aria-hidden="true"
    >
      <g className="pet-figure">
        <path
          className="pet-fur"
          d="M27 52L24 20L50 32Q65 28 80 32L106 20L103 52Q116 68 113 88Q108 116 65 116Q22 116 17 88Q14 68 27 52Z"
        />
        <path className="pet-blush" d="M30 88a8 5 0 1 0 16 0a8 5 0 1 0 -16 0ZM84 88a8 5 0 1 0 16 0a8 5 0 1 0 -16 0Z" />
        <g className="pet-eyes">
          <path
            className="pet-eye-white"
            d="M38 70a10 12 0 1 0 20 0a10 12 0 1 0 -20 0ZM72 70a10 12 0 1 0 20 0a10 12 0 1 0 -20 0Z"
          />
          <path
            className="pet-pupils"
            d="M43 70a5 6 0 1 0 10 0a5 6 0 1 0 -10 0ZM77 70a5 6 0 1 0 10 0a5 6 0 1 0 -10 0Z"
          />
        </g>
        <path className="pet-mouth" d="M58 90Q65 97 72 90" />
      </g>
    </svg>
  );
}
