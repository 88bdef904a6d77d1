import filmTimes from './filmTimes.json' with { type: 'json' };

/**
 * How an animation of the catalog lies on the disk: all its drawings in one picture, each as large as the pet is on
 * the screen. Frames that the browser unpacks by itself would never leave its memory again.
 */

/** The side of a drawing, in pixels of the page. */
export const filmSize = 155;
/** So many drawings stand side by side. */
export const filmAcross = 5;
/** Displays that have pictures of their own, by their pixels a point. */
export const filmScales = [1, 2] as const;

export const filmPath = (animatedPath: string, scale: (typeof filmScales)[number]): string =>
  animatedPath.replace(/\.\w+$/, `-${scale}x.webp`);

/** The milliseconds that each drawing stands; none for a picture that does not move. */
export const filmTimesOf = (animatedPath: string): readonly number[] =>
  (filmTimes as Record<string, string>)[animatedPath]?.split(' ').map(Number) ?? [];
