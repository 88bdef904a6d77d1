import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** A deep breath, and the weight goes to the other side. */
export const breathingShift: Record<CharacterId, Clip> = {
  mossbell: {
    length: 2400,
    body: [
      [700, { squash: -0.035, bow: -0.08, lean: -1.8, marker: 6 }],
      [900, {}],
      [1600, { squash: 0.03, bow: 0.05, lean: 1.6, marker: -4 }],
      [1750, {}],
    ],
    face: [
      [1020, {}],
      [1080, { lid: 1 }],
      [1150, {}],
      [1230, { lid: 0 }],
    ],
  },
  brindel: {
    length: 2400,
    body: [
      [750, { squash: -0.025, bow: -0.05, shell: [4, -14, 2.5], marker: 5 }],
      [950, {}],
      [1650, { squash: 0.022, bow: 0.04, shell: [-4, 6, -1.5], marker: -3 }],
      [1800, {}],
    ],
    face: [
      [1150, {}],
      [1230, { lid: 1 }],
      [1330, {}],
      [1450, { lid: 0.17 }],
    ],
  },
};
