import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** Making itself comfortable. */
export const softSettle: Record<CharacterId, Clip> = {
  mossbell: {
    length: 2400,
    body: [
      [450, { squash: -0.035, marker: 8 }],
      [700, { squash: 0.01, lean: -2.5 }],
      [920, { squash: 0.035, lean: 2.2 }],
      [1120, { squash: 0.055, lean: -1 }],
      [1300, { squash: 0.065, lean: 0, marker: -8 }],
      [1700, {}],
      [2200, { squash: -0.006, marker: 1 }],
    ],
    face: [
      [600, {}],
      [680, { lid: 0.5 }],
      [690, { eyes: 'happy' }],
      [1790, { eyes: 'open' }],
      [1890, { lid: 0 }],
    ],
  },
  brindel: {
    length: 2400,
    body: [
      [500, { squash: -0.02, shell: [4, -16, 3] }],
      [760, { squash: 0.02, shell: [-6, 4, -3] }],
      [980, { squash: 0.035, shell: [4, 8, 2] }],
      [1200, { squash: 0.045, shell: [-4, 12, -2], marker: -5 }],
      [1750, {}],
      [2200, { squash: -0.004, shell: [0, -2, 0], marker: 0 }],
    ],
    face: [
      [650, {}],
      [760, { lid: 1 }],
      [1750, {}],
      [1950, { lid: 0.17 }],
    ],
  },
};
