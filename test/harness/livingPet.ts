import type { Point } from '../../src/shell/desktop.ts';
import type { AppWindow } from './appWindow.ts';
import type { Pet } from './pet.ts';
import { until } from './until.ts';

/** The state that the page shows in `data-` attributes. */
export const stateOf = (window: AppWindow) =>
  window.evaluate<Record<string, string>>(`({ ...document.querySelector('.pet-root').dataset })`);

export const atRest = {
  petGesturePhase: 'idle',
  longPressMode: 'idle',
  petTossPhase: 'idle',
  petShakePhase: 'idle',
  windowDragging: 'false',
};

export const untilAtRest = (window: AppWindow) =>
  until('the pet to rest', async () => {
    const state = await stateOf(window);
    return Object.entries(atRest).every(([name, value]) => state[name] === value);
  });

/** Puts the pointer on the visible part of the pet, which may be half behind an edge, and returns the place. */
export async function reachFor({ hand }: Pet, window: AppWindow): Promise<Point> {
  return until('the pet to take the mouse', async () => {
    const { x, y, width, height } = await window.bounds();
    const { size, ...shown } = await window.evaluate<Point & { size: number[] }>(`(() => {
      const { left, top, right, bottom } = document.querySelector('.pet-drag').getBoundingClientRect();
      const middle = (from, to, end) => Math.round((Math.max(from, 0) + Math.min(to, end)) / 2);
      const size = [innerWidth, innerHeight];
      return { x: middle(left, right, innerWidth), y: middle(top, bottom, innerHeight), size };
    })()`);
    const place = { x: x + shown.x, y: y + shown.y };
    // Asked again until it fits: the pet may still be moving behind the edge.
    await hand.move(place);
    // A press gets lost while the window changes its size.
    if (size[0] !== width || size[1] !== height) return false;
    return (await window.takesMouse()) && place;
  });
}

/** Sends a message to the pet. Its field folds into a button soon after each message, so that is clicked first. */
export async function say({ hand }: Pet, window: AppWindow, text: string): Promise<void> {
  await window.click({ css: '.dock-launcher' });
  await window.fill({ css: '.dock input' }, text);
  await hand.key('Return');
}
