import type { CharacterId } from '../../src/shared/values.ts';
import type { Clip } from '../parts/timeline.ts';

/** A moment, please. Mossbell holds up its fin like a palm; Brindel lets the shutter down and peeks out. */
export const pleaseWait: Record<CharacterId, Clip> = {
  mossbell: {
    length: 1140,
    still: 420,
    body: [
      [120, { squash: 0.1, lean: -6, marker: -22 }, 'out'],
      [150, {}],
      [240, { squash: -0.07, lean: 8, shift: 56, marker: 26, reach: 1.5, size: 0.96 }, 'over'],
      [330, { squash: -0.04, lean: 6, reach: 1.38 }],
      [480, {}],
      [530, { squash: 0.01, lean: 5, reach: 1.2, marker: 16 }],
      [610, { squash: -0.06, lean: 10, reach: 1.54, marker: 28 }, 'over'],
      [690, { squash: -0.04, lean: 8, reach: 1.4 }],
      [820, {}],
      [940, { squash: 0.06, lean: -2, shift: 0, marker: -10, reach: 1, size: 1 }],
      [1020, { squash: -0.015, lean: 0, marker: 3 }],
    ],
    face: [
      [100, { gaze: [0, 10] }],
      [150, { mouth: 'oh', brows: [8, 6] }],
      [240, { gaze: [14, -12], eyeSize: 1.06 }, 'out'],
      [490, { eyes: 'blink' }],
      [580, { eyes: 'open' }],
      [790, {}],
      [840, { mouth: 'smile', brows: [0, 0] }],
      [920, { gaze: [0, 4], eyeSize: 1 }],
    ],
  },
  brindel: {
    length: 1140,
    still: 640,
    body: [
      [110, { shell: [4, -40, 4], squash: -0.02 }, 'out'],
      [150, {}],
      [230, { shell: [-12, 24, -4], hood: 0.94, squash: 0.11 }, 'in'],
      [300, { shell: [-8, 6, -2], hood: 0.84, squash: -0.025 }, 'out'],
      [370, { shell: [-10, 14, -3], hood: 0.88, squash: 0.01 }],
      [480, {}],
      [560, { shell: [6, -10, 12], hood: 0.36, squash: -0.015 }, 'out'],
      [830, {}],
      [950, { shell: [2, -18, 2], hood: 0, squash: -0.03 }, 'out'],
      [1030, { shell: [0, 3, 0], squash: 0.01 }],
    ],
    face: [
      [110, { lid: 0.05 }],
      [400, { lid: 0, look: [-1, 0], gaze: [-10, 8] }],
      [660, {}],
      [720, { look: [1, 0], gaze: [10, 8] }],
      [850, {}],
      [950, { look: [0, 0], gaze: [0, 0], lid: 0.1 }],
      [1030, {}],
    ],
  },
};
