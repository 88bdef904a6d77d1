import type { ScreenPoint, WindowPoint } from '../../../../shared/petWindow.ts';
import { validateScreenPoint } from '../../../../shared/values.ts';

/** A window that follows the pointer: it was at `origin` when the pointer was at `from`. */
export interface CarriedWindow {
  origin: WindowPoint;
  from: ScreenPoint;
}

/** Undefined for a place that no screen can have. */
export function carriedTo({ origin: [x, y], from }: CarriedWindow, pointer: ScreenPoint): WindowPoint | undefined {
  const place = validateScreenPoint(x + pointer.x - from.x, y + pointer.y - from.y);
  return place && [place.x, place.y];
}
