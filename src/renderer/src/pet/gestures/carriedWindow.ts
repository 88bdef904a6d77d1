import type { ScreenPoint, WindowPoint } from '../../../../shared/petWindow.ts';
import { validateScreenPoint } from '../../../../shared/values.ts';

/** A window that goes where the pointer goes, from a place that is known for one point of it. */
export interface CarriedWindow {
  origin: WindowPoint;
  from: ScreenPoint;
}

/** None where no screen reaches. */
export function carriedTo({ origin: [x, y], from }: CarriedWindow, pointer: ScreenPoint): WindowPoint | undefined {
  const place = validateScreenPoint(x + pointer.x - from.x, y + pointer.y - from.y);
  return place && [place.x, place.y];
}
