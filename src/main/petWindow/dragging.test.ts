import { expect, test } from 'vitest';
import type { DockEdge } from '../../shared/values.ts';
import { resolveDragPosition } from './dragging.ts';

const screen = { id: 1, x: 0, y: 0, width: 1920, height: 1040 };
const neighbour = { id: 2, x: 1920, y: 0, width: 1280, height: 1040 };

function drag(startEdge: DockEdge, start: [number, number], requested: [number, number], workAreas = [screen]) {
  const { position, edge, candidate } = resolveDragPosition({
    requested: { x: requested[0], y: requested[1] },
    size: { width: 320, height: 220 },
    startEdge,
    startPosition: { x: start[0], y: start[1] },
    startDisplayId: 1,
    workAreas,
  });
  return [position.x, position.y, edge, candidate?.edge ?? null, candidate?.displayId ?? null];
}

test.each<[string, ReturnType<typeof drag>, unknown[]]>([
  ['a docked pet sticks to its edge', drag('left', [0, 400], [35, 480]), [0, 480, 'left', null, null]],
  ['a strong pull frees it, and no edge takes it', drag('left', [0, 400], [36, 2]), [36, 2, 'free', null, null]],
  ['pushed against its edge it stays', drag('right', [1600, 400], [1900, 400]), [1600, 400, 'right', null, null]],
  ['it slides along its edge to the corner', drag('bottom', [90, 820], [-60, 820]), [0, 820, 'bottom', null, null]],
  ['a free pet near an edge is offered it', drag('free', [300, 300], [23, 300]), [23, 300, 'free', 'left', 1]],
  ['but not farther away', drag('free', [300, 300], [24, 300]), [24, 300, 'free', null, null]],
  ['of two equally near edges the top wins', drag('free', [300, 300], [10, 10]), [10, 10, 'free', 'top', 1]],
  ['the nearer edge wins', drag('free', [300, 300], [9, 10]), [9, 10, 'free', 'left', 1]],
  ['the screen holds a free pet', drag('free', [300, 300], [1800, -70]), [1600, 0, 'free', 'top', 1]],
  [
    'it crosses a shared border freely',
    drag('free', [1500, 300], [1610, 300], [screen, neighbour]),
    [1610, 300, 'free', null, null],
  ],
  [
    'and finds the edge of the other display',
    drag('free', [1500, 300], [2877, 300], [screen, neighbour]),
    [2877, 300, 'free', 'right', 2],
  ],
  [
    'far below two displays that stand on each other it stays on the lower one',
    drag('free', [300, 300], [300, 5000], [screen, { ...neighbour, x: 0, y: 1040 }]),
    [300, 1860, 'free', 'bottom', 2],
  ],
  [
    'also with a panel between them',
    drag('free', [300, 300], [300, 5000], [screen, { ...neighbour, x: 0, y: 1080 }]),
    [300, 1900, 'free', 'bottom', 2],
  ],
])('%s', (_name, result, expected) => expect(result).toEqual(expected));
