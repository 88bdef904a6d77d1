/*
 * Pins the pixel offsets of the character at its edges, and the corner computed from them.
 */
import { expect, test } from 'vitest';
import { characterCorner, characterInsets } from './characterPlace.ts';

// The last row asks for `peeking` but gets -26, not -80: any expanded layout shows the pet
// revealed.
test.each<[Parameters<typeof characterInsets>, object]>([
  [['free', 'compact'], { left: 82.5, top: 10 }],
  [['free', 'expanded-above'], { left: 82.5, top: 229 }],
  [['top', 'compact', 'peeking', 'mossbell'], { left: 82.5, top: -82 }],
  [['right', 'compact', 'peeking', 'brindel'], { right: -88, top: 10 }],
  [['right', 'compact', 'noticing', 'brindel'], { right: -65, top: 10 }],
  [['bottom', 'compact', 'revealed', 'mossbell'], { left: 82.5, bottom: -26 }],
  [['bottom', 'expanded-above', 'peeking', 'mossbell'], { left: 82.5, bottom: -26 }],
])('the pet leans out of its edge, further for a pointer and furthest for words: %j', (stance, insets) => {
  expect(characterInsets(...stance)).toEqual(insets);
});

test('main finds the character where the page draws it', () => {
  // 320 wide, less 155 for the picture, plus 10 beyond the edge: 175.
  expect(characterCorner('right', 'compact')).toEqual({ x: 175, y: 10 });
  // Likewise 440 - 155 + 26 = 311.
  expect(characterCorner('bottom', 'expanded-above')).toEqual({ x: 82.5, y: 311 });
});
