import type { Clock } from '../../shared/clock.ts';
import type { DesktopWindow } from '../../shell/desktop.ts';

const minute = 60_000;

/** A page that dies comes back at once. When that does not help, its window hides and tries again when it is shown. */
export function revivePage(window: DesktopWindow, clock: Clock): void {
  let lastDeath = Number.NEGATIVE_INFINITY;
  let isDead = false;
  window.page.on('render-process-gone', () => {
    const now = clock.now();
    isDead = now - lastDeath < minute;
    lastDeath = now;
    if (isDead) window.hide();
    else window.page.reload();
  });
  window.on('show', () => {
    if (isDead) window.page.reload();
    isDead = false;
  });
}
