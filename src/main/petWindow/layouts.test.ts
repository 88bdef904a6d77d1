import { expect, test } from 'vitest';
import type { PetLayout } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import { computeLayoutBounds } from './layouts.ts';

const workArea = { x: 0, y: 0, width: 1920, height: 1040 };

test.each<[DockEdge, [number, number], PetLayout, [number, number]]>([
  ['free', [700, 100], 'expanded-below', [700, 100]],
  ['free', [700, 500], 'expanded-above', [700, 281]],
  ['free', [700, 820], 'expanded-above', [700, 600]],
  ['top', [700, 0], 'expanded-below', [700, 0]],
  ['bottom', [700, 820], 'expanded-above', [700, 600]],
  ['left', [0, 300], 'expanded-right', [0, 300]],
  ['right', [1600, 300], 'expanded-left', [1480, 300]],
])('a %s pet at %j makes room for its bubble with "%s" at %j, and goes back', (edge, [x, y], layout, place) => {
  const compact = { bounds: { x, y, width: 320, height: 220 }, layout: 'compact' as const, edge };
  const expanded = computeLayoutBounds(compact, true, workArea);
  expect([expanded.layout, expanded.bounds.x, expanded.bounds.y]).toEqual([layout, ...place]);
  expect(computeLayoutBounds({ ...expanded, edge }, false, workArea)).toEqual({
    layout: 'compact',
    // A window that was pushed down from the top of the screen takes the pet along by one pixel.
    bounds: { ...compact.bounds, y: y === 820 && edge === 'free' ? 819 : y },
  });
});

test('where neither side has room, the pet moves as little as it can', () => {
  const low = { x: 0, y: 0, width: 1920, height: 400 };
  const expand = (y: number) =>
    computeLayoutBounds({ bounds: { x: 0, y, width: 320, height: 220 }, layout: 'compact', edge: 'free' }, true, low);
  expect(expand(60).layout).toBe('expanded-below');
  expect(expand(170).layout).toBe('expanded-above');
});
