import filmTimes from './filmTimes.json' with { type: 'json' };

/**
 * An animation is stored as one picture that contains all frames at the size of the pet on the screen. WebKit never
 * frees the frames of an animated picture format.
 */

/** Width and height of a frame, in CSS pixels. */
export const filmSize = 155;
/** Frames per row. */
export const filmAcross = 5;
/** Device pixel ratios that have pictures of their own. */
export const filmScales = [1, 2] as const;

export const filmPath = (animatedPath: string, scale: (typeof filmScales)[number]): string =>
  animatedPath.replace(/\.\w+$/, `-${scale}x.webp`);

/** The duration of each frame in milliseconds; empty for a still picture. */
export const filmTimesOf = (animatedPath: string): readonly number[] =>
  (filmTimes as Record<string, string>)[animatedPath]?.split(' ').map(Number) ?? [];
