import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** Leaning forward, as if it had heard something. */
export const curiousLean: Record<CharacterId, Clip> = {
  mossbell: {
    length: 2400,
    body: [
      [350, {}],
      [800, { lean: 7, bow: 0.14, marker: 14, squash: -0.015 }],
      [1600, {}],
      [2100, { lean: -0.6, bow: 0, marker: -2, squash: 0.008 }],
    ],
    face: [
      [250, { look: [1, -0.5], gaze: [16, -12] }, 'out'],
      [1080, {}],
      [1140, { lid: 1 }],
      [1210, {}],
      [1290, { lid: 0 }],
      [1550, {}],
      [1800, { look: [0, 0], gaze: [0, 0] }],
    ],
  },
  brindel: {
    length: 2400,
    body: [
      [400, {}],
      [900, { lean: -5, bow: 0.1, shell: [-6, -8, -4], marker: 8 }],
      [1650, {}],
      [2150, { lean: 0.4, bow: 0, shell: [1, 2, 0.5], marker: 0 }],
    ],
    face: [
      [300, { look: [-1, -0.4], gaze: [-12, -8], lids: [0.06, 0.3] }, 'out'],
      [1200, {}],
      [1270, { lid: 1 }],
      [1350, {}],
      [1430, { lids: [0.06, 0.3] }],
      [1600, {}],
      [1900, { look: [0, 0], gaze: [0, 0], lid: 0.17 }],
    ],
  },
};
