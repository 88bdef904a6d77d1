import './Stroke.css';

interface StrokeProps {
  d: string;
  colour?: string;
  width?: number;
  /** A row of dots in place of a line. */
  dotted?: boolean;
}

/** A line that is seen on every desktop: light, or of a colour, with the pet's dark line round it. */
export function Stroke({ d, colour = '#fff', width = 5, dotted = false }: StrokeProps) {
  return (
    <g className={dotted ? 'pet-stroke pet-stroke-dotted' : 'pet-stroke'}>
      <path d={d} stroke="var(--ink)" strokeWidth={width + 4.5} />
      <path d={d} stroke={colour} strokeWidth={width} />
    </g>
  );
}
