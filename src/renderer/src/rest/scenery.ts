import type { LayerName } from './walk.ts';

const names = ['sky', 'distant', 'midground', 'track', 'foreground', 'pitch'] as const;

export const sceneryUrl = (name: 'sky' | 'pitch' | LayerName): string => `./rest/${name}.svg`;

/** Loads all pictures before the first scene is shown, so that no part is missing. */
export async function loadScenery(): Promise<void> {
  await Promise.allSettled(
    names.map((name) => {
      const image = new Image();
      image.src = sceneryUrl(name);
      return image.decode();
    }),
  );
}
