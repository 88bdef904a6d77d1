import type { FaceColours, Point } from './faces.ts';

/** Eyes and mouths as SVG paths around their own centre, for the drawing tool and for moving faces in the pages. */

/** An SVG path: filled, stroked with round ends, or both. */
export interface Mark {
  d: string;
  fill?: string;
  stroke?: string;
  width?: number;
}

const round = (value: number) => Math.round(value * 10) / 10;
/** Builds path data, with all numbers rounded to one digit. */
const d = (parts: TemplateStringsArray, ...numbers: number[]) => String.raw(parts, ...numbers.map(round));
const line = (path: string, stroke: string, width: number): Mark => ({ d: path, stroke, width });
const oval = (x: number, y: number, halfWide: number, halfHigh: number) =>
  d`M${x - halfWide} ${y}a${halfWide} ${halfHigh} 0 1 1 ${2 * halfWide} 0a${halfWide} ${halfHigh} 0 1 1 ${-2 * halfWide} 0Z`;

/** An egg shape, wider at the bottom. */
const egg = (w: number, h: number) =>
  d`M0 ${-h / 2}C${w * 0.28} ${-h / 2} ${w / 2} ${-h / 4} ${w / 2} ${h * 0.04}C${w / 2} ${h * 0.31} ${w * 0.28} ${h / 2} 0 ${h / 2}C${-w * 0.28} ${h / 2} ${-w / 2} ${h * 0.31} ${-w / 2} ${h * 0.04}C${-w / 2} ${-h / 4} ${-w * 0.28} ${-h / 2} 0 ${-h / 2}Z`;

export interface EyeState {
  size: Point;
  /** -1 for the left eye, 1 for the right, as the viewer sees them. */
  side: -1 | 1;
  /** Direction of the gaze: right and down, each from -1 to 1. */
  look?: Point;
  /** 0 is open, 1 is shut. */
  lid?: number;
  /** Degrees by which the lid's outer end hangs; it grows as the lid sinks. Without it the eye is squashed instead. */
  slant?: number;
}

/** The parts of an open eye: ball, highlights (which follow the gaze), and lid. */
export function openEye(
  { size, side, look: [right, down] = [0, 0], lid = 0, slant = 0 }: EyeState,
  colours: FaceColours,
) {
  const [w, h] = slant ? size : [size[0] * (1 + lid * 0.12), size[1] * (1 - lid)];
  const glow = d`M${-w * 0.36} ${h * 0.12}Q0 ${h * 0.34} ${w * 0.36} ${h * 0.12}Q${w * 0.34} ${h * 0.42} 0 ${h * 0.42}Q${-w * 0.34} ${h * 0.42} ${-w * 0.36} ${h * 0.12}Z`;
  const [x, y] = [w * 0.07 * right, h * 0.08 * down];
  return {
    ball: [
      { d: egg(w, h), fill: colours.ink },
      { d: glow, fill: colours.iris },
    ],
    lights: [
      { d: oval(x - w * 0.12, y - h * 0.2, w * 0.22, h * 0.185), fill: '#ffffff' },
      { d: oval(x + w * 0.2, y + h * 0.17, w * 0.085, h * 0.07), fill: '#ffffff' },
    ],
    lid: slant && lid > 0 ? hangingLid([w, h], side, lid, slant, colours) : [],
  };
}

/** The lid: skin over the eye, with a curved lash line. */
function hangingLid([w, h]: Point, side: number, lid: number, slant: number, { skin, ink }: FaceColours): Mark[] {
  const top = h * (lid - 0.5);
  const half = w * Math.sqrt(lid - lid * lid) + 3;
  const fall = half * Math.tan((slant * (1 + 10 * lid) * Math.PI) / 180) * side;
  const lash = d`M${-half - (side < 0 ? 8 : 0)} ${top - fall + 6}Q0 ${top - h * Math.min(0.24, lid * 1.5)} ${half + (side > 0 ? 8 : 0)} ${top + fall + 6}`;
  const cover = d`L${w * 0.62} ${top}L${w * 0.62} ${-h * 0.58}L${-w * 0.62} ${-h * 0.58}L${-w * 0.62} ${top}Z`;
  return [{ d: lash + cover, fill: skin }, line(lash, ink, 16)];
}

const arc = (w: number, h: number, ends: number, middle: number) =>
  d`M${-w * 0.47} ${h * ends}Q0 ${h * middle} ${w * 0.47} ${h * ends}`;

export type EyeName = 'open' | 'bead' | 'happy' | 'asleep' | 'blink' | 'squeezed' | 'cross' | 'spiral';
const eyes: Record<EyeName, (state: EyeState, colours: FaceColours) => Mark[]> = {
  open(state, colours) {
    if ((state.lid ?? 0) > 0.62) return eyes.blink(state, colours);
    const { ball, lights, lid } = openEye(state, colours);
    return [...ball, ...lights, ...lid];
  },
  /** A simple eye for icons. */
  bead: ({ size: [w, h] }, { ink }) => [
    { d: egg(w, h), fill: ink },
    { d: oval(-w * 0.2, -h * 0.24, w * 0.24, h * 0.18), fill: '#ffffff' },
  ],
  happy: ({ size: [w, h] }, { ink }) => [
    line(
      d`M${-w * 0.46} ${h * 0.14}Q${-w * 0.33} ${-h * 0.24} 0 ${-h * 0.24}Q${w * 0.33} ${-h * 0.24} ${w * 0.46} ${h * 0.14}`,
      ink,
      22,
    ),
  ],
  asleep: ({ size: [w, h] }, { ink }) => [line(arc(w, h, 0.1, 0.46), ink, 20)],
  blink: ({ size: [w, h] }, { ink }) => [line(arc(w, h, 0.12, 0.38), ink, 20)],
  squeezed: ({ size: [w, h], side }, { ink }) => [
    line(d`M${side * w * 0.42} ${-h * 0.23}L${-side * w * 0.36} 0L${side * w * 0.42} ${h * 0.23}`, ink, 21),
  ],
  cross: ({ size: [w, h] }, { ink }) => [
    line(
      d`M${-w * 0.34} ${-h * 0.25}L${w * 0.34} ${h * 0.25}M${w * 0.34} ${-h * 0.25}L${-w * 0.34} ${h * 0.25}`,
      ink,
      22,
    ),
  ],
  spiral({ size: [w], side }, { ink }) {
    const turns = Array.from({ length: 49 }, (_, i) => {
      const [angle, far] = [(i / 48) * Math.PI * 4.4, w * 0.54 * (0.04 + (0.96 * i) / 48)];
      return d`${side * far * Math.cos(angle)} ${far * Math.sin(angle)}`;
    });
    return [line(`M${turns.join('L')}`, ink, 15)];
  },
};

export const eyeMarks = (name: EyeName, state: EyeState, colours: FaceColours): Mark[] => eyes[name](state, colours);

/** The tooth below the upper lip; none for characters without one. */
const tooth = ({ tooth: white }: FaceColours, x: number, y: number): Mark[] =>
  white
    ? [{ d: d`M${x - 17} ${y}L${x - 15} ${y + 32}Q${x} ${y + 46} ${x + 15} ${y + 32}L${x + 17} ${y}Z`, fill: white }]
    : [];

const tongueOut = (colours: FaceColours, tongue: string, lips: string): Mark[] => [
  { d: tongue, fill: colours.tongue, stroke: colours.ink, width: 14 },
  line(lips, colours.ink, 16),
];

export type MouthName = 'none' | 'smile' | 'aside' | 'wavy' | 'oh' | 'open' | 'yawn' | 'loll' | 'fallen' | 'snore';
// All mouths start at the line of the smile, so that a mouth that opens grows downwards.
const mouths: Record<MouthName, (colours: FaceColours) => Mark[]> = {
  none: () => [],
  smile: (colours) =>
    colours.tooth
      ? [
          { d: 'M4 18L6 42Q7 54 23 54Q39 54 39 40L38 12Z', fill: colours.tooth, stroke: colours.ink, width: 13 },
          line('M-52 -12Q-34 18 0 18Q34 18 52 -12', colours.ink, 17),
        ]
      : [line('M-32 -6Q-16 12 0 12Q16 12 32 -6', colours.ink, 16)],
  aside: ({ ink }) => [line('M-26 8Q4 -10 36 -4', ink, 16)],
  wavy: ({ ink }) => [line('M-54 8Q-40 -18 -20 0T18 0T54 -8', ink, 16)],
  oh: ({ ink, mouth }) => [{ d: oval(0, 16, 19, 24), fill: mouth, stroke: ink, width: 14 }],
  open(colours) {
    const lips = 'M-64 -6Q0 10 64 -6Q70 78 0 80Q-70 78 -64 -6Z';
    return [
      { d: lips, fill: colours.mouth },
      { d: 'M-44 66Q-34 42 2 42Q38 42 46 66Q30 80 0 80Q-28 80 -44 66Z', fill: colours.tongue },
      ...tooth(colours, 22, -4),
      line(lips, colours.ink, 15),
    ];
  },
  yawn(colours) {
    const lips = 'M0 -30C40 -30 58 10 60 68C62 128 36 154 0 154C-36 154 -62 128 -60 68C-58 10 -40 -30 0 -30Z';
    return [
      { d: lips, fill: colours.mouth },
      { d: 'M-44 128Q-38 92 0 92Q38 92 44 128Q28 154 0 154Q-28 154 -44 128Z', fill: colours.tongue },
      ...tooth(colours, 16, -28),
      line(lips, colours.ink, 16),
    ];
  },
  loll: (colours) => tongueOut(colours, 'M-2 8L2 54Q8 80 32 76Q54 70 50 44L42 2', 'M-46 -4Q-14 16 54 -6'),
  /** For a pet that lies on its back: the tongue hangs over the upper lip. */
  fallen: (colours) => tongueOut(colours, 'M-26 4L-24 -44Q-20 -70 0 -70Q22 -70 24 -44L26 4', 'M-42 -4Q0 14 42 -4'),
  /** Only the lips; the bubble is `snoreBubble`. */
  snore: ({ ink }) => [line('M-40 0Q-20 16 4 4', ink, 16)],
};

export const mouthMarks = (name: MouthName, colours: FaceColours): Mark[] => mouths[name](colours);

export const cheekMark = ([w, h]: Point, { cheek }: FaceColours): Mark => ({
  d: oval(0, 0, w / 2, h / 2),
  fill: cheek,
});

/** The bubble at a sleeper's mouth. `size` grows from 0; from 2 on it has burst. The line width stays constant. */
export function snoreBubble(size: number, { ink }: FaceColours): Mark[] {
  if (size >= 2) {
    const ray = (angle: number) =>
      [64, 100].map((far) => d`${88 + far * Math.cos(angle)} ${-8 + far * 0.8 * Math.sin(angle)}`).join('L');
    const rays = Array.from({ length: 6 }, (_, i) => `M${ray((i + 0.5) * (Math.PI / 3))}`).join('');
    return [line(rays, ink, 30), line(rays, '#d9f1fb', 12)];
  }
  return [
    {
      d: d`M0 0C0 ${-58 * size} ${100 * size} ${-76 * size} ${106 * size} ${-12 * size}C${110 * size} ${48 * size} ${36 * size} ${56 * size} 0 0Z`,
      fill: '#d9f1fb',
      stroke: ink,
      width: 13,
    },
    { d: oval(74 * size, -28 * size, 11 * size, 13 * size), fill: '#ffffff' },
  ];
}
