import type { Clip } from '../parts/timeline.ts';

/** Flying home and cheering: twelve drawings with two strokes of the fin. */
export const cheerUp: Record<'mossbell', Clip> = {
  mossbell: {
    length: 1200,
    count: 12,
    loop: true,
    pose: { view: 'side', drag: [-55, 30], tuft: -40 },
    body: [
      [0, { turn: 20, lean: 13, lift: 46, air: 1, size: 0.95, squash: -0.02, marker: 52 }],
      [200, { lift: 84, squash: -0.12, lean: 9, marker: -44 }, 'out'],
      [400, { lift: 84, squash: -0.06, marker: 16 }],
      [600, { lift: 46, squash: -0.01, lean: 13, turn: 24, marker: 52 }, 'in'],
      [800, { lift: 84, squash: -0.13, lean: 8, marker: -44 }, 'out'],
      [1000, { lift: 88, squash: -0.06, turn: 21, marker: 16 }],
    ],
    face: [
      [0, { eyes: 'happy', mouth: 'open', mouthSize: 0.9, gaze: [-6, -8] }],
      [200, { mouthSize: 1.2, gaze: [-10, -18] }],
      [600, { eyes: 'squeezed', mouthSize: 0.95, gaze: [-6, -8] }],
      [800, { mouthSize: 1.25, gaze: [-10, -18] }],
      [1000, { eyes: 'happy' }],
    ],
  },
};
