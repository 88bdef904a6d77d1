import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** Getting going, spanner in hand. Mossbell wiggles like a cat before it leaps; Brindel puts its helmet on first. */
export const startWork: Record<CharacterId, Clip> = {
  mossbell: {
    length: 1130,
    still: 500,
    body: [
      [120, { squash: 0.18, bow: 0.4, marker: -20 }, 'out'],
      [180, { lean: 8, shift: 8 }],
      [240, { lean: -8, shift: -2 }],
      [300, { lean: 8, shift: 8 }],
      [360, { squash: 0.21, bow: 0.42, lean: -3, shift: 4, marker: -24 }],
      [
        450,
        { squash: -0.15, bow: -0.2, lean: 9, shift: 14, marker: 34, reach: 1.15, lift: 26, air: 0.4, tool: 1 },
        'out',
      ],
      [540, { squash: -0.12, marker: 24 }],
      [610, { squash: -0.05, bow: 0, lean: 5, lift: 0, air: 0, marker: 36 }, 'in'],
      [670, { squash: 0.12, lean: 2, shift: 6, marker: 14 }, 'out'],
      [770, { squash: -0.04, marker: 26 }],
      [850, {}],
      [960, { squash: 0.03, lean: 0, shift: 0, marker: -6, reach: 1, tool: 0 }],
    ],
    face: [
      [30, { brows: [-4, -14], mouth: 'aside' }],
      [120, { lid: 0.16, slant: -4.5 }],
      [360, { mouth: 'open', mouthSize: 0.7 }],
      [450, { mouthSize: 1.15, gaze: [0, -10] }, 'out'],
      [610, {}],
      [670, { mouthSize: 0.9, gaze: [0, 4] }],
      [870, {}],
      [890, { brows: [0, 0], mouth: 'smile', lid: 0, slant: 0, gaze: [0, 0] }],
    ],
  },
  brindel: {
    length: 1130,
    still: 640,
    body: [
      [120, { shell: [8, -60, 7], squash: -0.04 }, 'out'],
      [170, {}],
      [250, { shell: [-8, 16, -4], squash: 0.13, hood: 0.22 }, 'in'],
      [320, { shell: [-6, 6, -3], squash: -0.03, hood: 0.17 }, 'out'],
      [380, { squash: 0.02, shell: [-6, 8, -3], hood: 0.19 }],
      [480, { squash: -0.05, marker: 12, shift: -22, tool: 1 }, 'out'],
      [560, { squash: 0.04, marker: -8 }],
      [650, { squash: -0.03, marker: 14 }],
      [730, { squash: 0.01, marker: 0 }],
      [800, {}],
      [930, { shell: [2, -14, 2], hood: 0, shift: 0, squash: -0.02, tool: 0 }],
      [1000, { shell: [0, 2, 0], squash: 0.008 }],
    ],
    face: [
      [120, { lid: 0.05, gaze: [0, -6] }],
      [170, {}],
      [240, { lid: 1, gaze: [0, 0] }],
      [320, { slant: -3.5 }],
      [380, { lid: 0.16 }],
      [800, {}],
      [860, { lid: 1 }],
      [880, { slant: 1.6 }],
      [970, { lid: 0.17 }],
    ],
  },
};
