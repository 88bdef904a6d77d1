/** How the pet is turned at an edge of the screen, so that it looks inwards. */
export interface EdgeTurn {
  mirrored: boolean;
  upsideDown: boolean;
}

export function edgeTurnOf(part: Element): EdgeTurn {
  const area = part.closest('.pet-drag');
  const { a, d } = new DOMMatrix(area ? getComputedStyle(area).transform : undefined);
  return { mirrored: a < 0, upsideDown: d < 0 };
}
