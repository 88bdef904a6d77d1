import { expect, test } from 'vitest';
import { isOnPicture } from './hitMask.ts';

test('clicks count where there is something of the picture, however it is turned', () => {
  // Seen in its box of 20 x 30: only the upper left is more than a shadow.
  const mask = { width: 2, height: 3, alpha: Uint8Array.of(11, 10, 0, 0, 0, 255) };
  const box = { left: 100, top: 200, width: 20, height: 30 };
  const hits = (turned = { mirrored: false, upsideDown: false }) =>
    [200, 215, 230].flatMap((y) => [100, 120].map((x) => Number(isOnPicture(mask, box, [x, y], turned)))).join('');
  expect([
    hits(),
    hits({ mirrored: true, upsideDown: false }),
    hits({ mirrored: false, upsideDown: true }),
    hits({ mirrored: true, upsideDown: true }),
  ]).toEqual(['100001', '010010', '010010', '100001']);
  for (const beside of [
    [99, 201],
    [101, 199],
    [121, 201],
    [101, 231],
  ] as const) {
    expect(isOnPicture(mask, box, beside, { mirrored: false, upsideDown: false })).toBe(false);
  }
});
