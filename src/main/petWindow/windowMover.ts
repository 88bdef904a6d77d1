/*
 * Turns a failing window move into a false result, while each mover remembers when it last
 * reported an error, across all windows passed to it.
 */
import type { Clock } from '../../shared/clock.ts';
import { validateScreenPoint } from '../../shared/values.ts';
import type { DesktopWindow } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';

const reportIntervalMs = 30_000;

/** Returns false when the window cannot be moved. Errors are logged now and then, not for each frame. */
export function createSafeWindowMover({ clock, log }: { clock: Clock; log: Log }) {
  // Minus infinity lets the first failure through. After a report at 10 000 ms, one at 39 999
  // stays silent and one at 40 000 is logged.
  let reportedAt = Number.NEGATIVE_INFINITY;
  return (window: DesktopWindow | null, x: number, y: number): boolean => {
    const point = validateScreenPoint(x, y);
    if (!point || !window || window.isDestroyed()) return false;
    try {
      window.setPosition(point.x, point.y);
      return true;
    } catch (error) {
      if (clock.now() - reportedAt >= reportIntervalMs) {
        reportedAt = clock.now();
        console.error('[window] 移动窗口失败（已忽略本次移动）：', error);
        log.logError('window.moveFailed', error);
      }
      return false;
    }
  };
}
