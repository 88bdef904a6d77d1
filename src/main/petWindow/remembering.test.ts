/*
 * Checks that a pet window returns to a place where it can be seen, whatever an older or damaged
 * record says. The table runs restorePlace on saved records against two displays. The last test
 * sends the result of describePlace back through restorePlace, so the two must agree on what a
 * share of an edge means.
 */
import { expect, test } from 'vitest';
import type { PetPosition } from '../../shared/petWindow.ts';
import { describePlace, restorePlace } from './remembering.ts';

const primary = { id: 1, x: 0, y: 0, width: 1920, height: 1040 };
/**
 * Lies left of the primary display and 200 lower, so its x values are negative and its y does not
 * start at 0.
 */
const second = { id: 2, x: -1280, y: 200, width: 1280, height: 800 };

// The limit is 80 by 80, or 6400: at x 1841 a strip of 79 by 220 is 17380 and stays, at x 1900 it
// is 20 by 220, or 4400, and the pet goes to the corner. The docked case gives x = -1280 + 0.25 *
// (1280 - 320) = -1040.
test.each<[string, PetPosition | null, object]>([
  ['nothing remembered', null, { x: 1576, y: 796, edge: 'free', displayId: 1 }],
  ['the tall window of an older version', { x: 40, y: 100, windowHeight: 520 }, { x: 40, y: 400, windowHeight: 220 }],
  ['an old record without a height', { x: 40, y: 100 }, { x: 40, y: 400 }],
  ['a display that is gone', { x: 5000, y: 10, windowHeight: 220, displayId: 9 }, { x: 1576, y: 796, displayId: 1 }],
  ['hardly anything left on the screen', { x: 1841, y: 100, windowHeight: 220 }, { x: 1841, y: 100 }],
  ['even less', { x: 1900, y: 100, windowHeight: 220 }, { x: 1576, y: 796 }],
  ['docked, without a share', { x: 0, y: 9, windowHeight: 220, edge: 'left', displayId: 1 }, { x: 0, y: 410 }],
  [
    'docked on another display',
    { x: 0, y: 9, windowHeight: 220, edge: 'bottom', edgeOffsetRatio: 0.25, displayId: 2 },
    { x: -1040, y: 780, edge: 'bottom', edgeOffsetRatio: 0.25, displayId: 2 },
  ],
])('the pet comes back to its place: %s', (_name, saved, place) => {
  expect(restorePlace(saved, [primary, second], primary)).toMatchObject(place);
});

test('a docked pet is remembered by how far along its edge it sits', () => {
  const bounds = { x: 1600, y: 205, width: 320, height: 220 };
  const place = describePlace(bounds, 'right', [primary, second]);
  // The window can slide 1040 - 220 = 820 along the right edge, and 205 / 820 is 0.25.
  expect(place).toEqual({ x: 1600, y: 205, windowHeight: 220, edge: 'right', edgeOffsetRatio: 0.25, displayId: 1 });
  expect(restorePlace(place, [primary, second], primary)).toEqual(place);
  expect(describePlace(bounds, 'free', [primary])).not.toHaveProperty('edgeOffsetRatio');
});
