import { filmAcross, filmSize } from '../../../../shared/characterResources/films.ts';
import type { Off } from '../../../../shared/emitter.ts';
import type { FilmStrip } from './characterPictures.ts';
import { edgeTurnOf } from './edgeTurn.ts';

/** So many films the desktop keeps, at some four megabytes each. */
const most = 5;
/** The desktop may be busy, or take no pictures of a window that is hidden. Then the page shows the film this time. */
const patienceMs = 800;
/** Those that the desktop has. The one that was shown last is the last. */
const kept = new Map<string, Promise<unknown>>();

/** All drawings side by side, below what can be seen. */
function layOut(picture: HTMLImageElement): { corner: { x: number; y: number }; clear: Off } {
  picture.decoding = 'sync';
  picture.style.cssText = `position: absolute; left: 0; top: ${innerHeight}px; width: ${filmAcross * filmSize}px`;
  document.body.append(picture);
  // To ask where it lies also makes room for it: the desktop's picture ends where the page did the last time.
  const { x, y } = picture.getBoundingClientRect();
  return { corner: { x, y }, clear: () => picture.remove() };
}

async function keep(picture: HTMLImageElement, { animatedUrl: url, times }: FilmStrip): Promise<void> {
  const { corner, clear } = layOut(picture);
  try {
    await window.reelKeeper!.keepFilm({ url, corner, side: filmSize, across: filmAcross, times });
  } finally {
    clear();
  }
}

/**
 * Has the desktop show a film over its place in the page, which then has nothing to draw. Answers how to end it, or
 * null where the page has to show it itself.
 */
export async function project(place: Element, picture: HTMLImageElement, strip: FilmStrip): Promise<Off | null> {
  const { reelKeeper: keeper } = window;
  const { mirrored, upsideDown } = edgeTurnOf(place);
  if (!keeper || mirrored || upsideDown) return null;
  const url = strip.animatedUrl;
  const film = kept.get(url) ?? keep(picture, strip);
  kept.delete(url);
  kept.set(url, film);
  for (const [each] of kept) {
    if (kept.size <= most) break;
    kept.delete(each);
    keeper.forgetFilm(each);
  }
  const hasCome = film.then(
    () => true,
    () => {
      kept.delete(url);
      return false;
    },
  );
  const isLate = new Promise<boolean>((pass) => setTimeout(pass, patienceMs, false));
  // What it was for may be over by now.
  if (!(await Promise.race([hasCome, isLate])) || !place.isConnected) return null;
  const { x, y } = place.getBoundingClientRect();
  keeper.showFilm(url, { x: Math.round(x), y: Math.round(y) });
  return () => keeper.endFilm();
}
