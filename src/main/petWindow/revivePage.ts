import type { Clock } from '../../shared/clock.ts';
import type { DesktopWindow } from '../../shell/desktop.ts';

const minute = 60_000;

/**
 * Reloads a page that dies. When it dies again within a minute, its window hides, and the page is reloaded when the
 * window is next shown.
 */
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
