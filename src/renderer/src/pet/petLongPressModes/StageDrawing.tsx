import type { ReactNode } from 'react';
import type { Point } from './stage.ts';

interface StageDrawingProps {
  className: string;
  /** The drawing lies within the box around these, but for the width of a line. */
  points: readonly Point[];
  children: ReactNode;
}

const margin = 12;

/** An SVG in the pixels of the stage. It is only as large as needed, since each frame repaints all of it. */
export function StageDrawing({ className, points, children }: StageDrawingProps) {
  const across = points.map(({ x }) => x);
  const down = points.map(({ y }) => y);
  const left = Math.floor(Math.min(...across)) - margin;
  const top = Math.floor(Math.min(...down)) - margin;
  const width = Math.ceil(Math.max(...across)) + margin - left;
  const height = Math.ceil(Math.max(...down)) + margin - top;
  return (
    <svg
      className={className}
      aria-hidden="true"
      viewBox={`${left} ${top} ${width} ${height}`}
      style={{ position: 'absolute', left, top, width, height }}
    >
      {children}
    </svg>
  );
}
