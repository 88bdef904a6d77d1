import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** A nod. Mossbell bows from head to hem; Brindel tips its shell like a hat. */
export const received: Record<CharacterId, Clip> = {
  mossbell: {
    length: 810,
    still: 270,
    body: [
      [110, { bow: -0.45, squash: -0.05 }, 'out'],
      [150, {}],
      [250, { bow: 0.75, squash: 0.1, marker: 14 }, 'in'],
      [340, { bow: 0.66, squash: 0.08, marker: 20 }],
      [440, { bow: -0.22, squash: -0.06, marker: 4 }, 'out'],
      [540, { bow: 0.24, squash: 0.05 }],
      [640, { bow: -0.05, squash: -0.015, marker: 0 }],
    ],
    face: [
      [110, { eyeSize: 1.08, gaze: [0, -8] }, 'out'],
      [140, { eyes: 'happy', eyeSize: 1 }],
      [250, { gaze: [0, 8] }, 'in'],
      [340, {}],
      [440, { gaze: [0, -6], mouth: 'open', mouthSize: 0.6 }],
      [540, { mouth: 'smile', gaze: [0, 0] }],
      [600, { eyes: 'open' }],
    ],
  },
  brindel: {
    length: 810,
    still: 330,
    body: [
      [120, { shell: [6, -40, 6], squash: -0.02 }, 'out'],
      [170, {}],
      [260, { shell: [-20, 22, -6], hood: 0.36, bow: 0.3, squash: 0.07 }, 'in'],
      [400, { shell: [-18, 18, -5], hood: 0.32, bow: 0.26, squash: 0.04 }],
      [530, { shell: [4, -18, 3], hood: 0, bow: -0.06, squash: -0.025 }, 'out'],
      [640, { shell: [0, 2, 0], bow: 0, squash: 0.01 }],
    ],
    face: [
      [120, { lid: 0.05, gaze: [0, -6] }, 'out'],
      [170, {}],
      [240, { lid: 1, gaze: [0, 4] }],
      [440, {}],
      [530, { lid: 0.1, gaze: [0, -2] }],
      [640, {}],
    ],
  },
};
