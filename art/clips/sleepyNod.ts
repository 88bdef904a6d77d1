import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** Nodding off, and starting up. */
export const sleepyNod: Record<CharacterId, Clip> = {
  mossbell: {
    length: 2400,
    body: [
      [1150, { bow: 0.3, squash: 0.05, marker: -14, lean: 3 }, 'in'],
      [1300, {}],
      [1400, { bow: -0.1, squash: -0.03, marker: 6, lean: -0.5 }, 'out'],
      [1620, { bow: 0.03, squash: 0.01, marker: 0, lean: 0 }],
      [1900, {}],
    ],
    face: [
      [250, { slant: 1.6 }, 'cut'],
      [500, { lid: 0.35 }],
      [650, { lid: 0.25 }],
      [900, { lid: 0.58 }],
      [920, { eyes: 'asleep' }],
      [1330, { lid: 0, slant: 0, eyeSize: 1.05 }],
      [1340, { eyes: 'open' }],
      [1560, { eyeSize: 1 }],
      [1600, {}],
      [1650, { lid: 1 }],
      [1720, {}],
      [1800, { lid: 0 }],
    ],
  },
  brindel: {
    length: 2400,
    body: [
      [200, {}],
      [1200, { bow: 0.16, squash: 0.035, shell: [-14, 18, -5], hood: 0.2, marker: -5 }, 'in'],
      [1400, {}],
      [1560, { bow: -0.04, squash: -0.015, shell: [3, -12, 2], hood: 0, marker: 3 }, 'out'],
      [1800, { bow: 0, squash: 0.005, shell: [0, 2, 0], marker: 0 }],
    ],
    face: [
      [300, {}],
      [1000, { lid: 1 }],
      [1440, {}],
      [1540, { lid: 0.08 }],
      [1800, {}],
    ],
  },
};
