import './Stroke.css';

interface StrokeProps {
  d: string;
  colour?: string;
  width?: number;
  /** A row of dots in place of a line. */
  dotted?: boolean;
}

/** A light or coloured line with a dark outline, so that it can be seen on any desktop. */
export function Stroke({ d, colour = '#fff', width = 5, dotted = false }: StrokeProps) {
  return (
    <g className={dotted ? 'pet-stroke pet-stroke-dotted' : 'pet-stroke'}>
      <path d={d} stroke="var(--ink)" strokeWidth={width + 4.5} />
      <path d={d} stroke={colour} strokeWidth={width} />
    </g>
  );
}
