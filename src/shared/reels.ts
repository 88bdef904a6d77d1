/**
 * What a page repeats can be shown again from pictures, without a word to the page. A desktop that draws pages at no
 * cost offers no keeper.
 */
export interface ReelKeeper {
  /** Puts what is seen at that place now into a reel. Fails when nothing can be seen there. */
  record(picture: ReelPicture): Promise<unknown>;
  /** Shows the pictures of a reel one after the other, and then the page again. */
  play(reel: number): void;
  /** Unless something else is shown by now. */
  stop(reel: number): void;
  forget(reel: number): void;
  /** Takes the drawings of a film, which lie in the page for this moment. */
  keepFilm(film: FilmSheet): Promise<unknown>;
  /** Shows them over the page, the last one until it is told to end. */
  showFilm(url: string, corner: Corner): void;
  /** The film goes with the next change of the page. */
  endFilm(): void;
  forgetFilm(url: string): void;
}

/** In pixels of the page. */
interface Corner {
  x: number;
  y: number;
}

/** All drawings of a film, side by side. */
export interface FilmSheet {
  url: string;
  corner: Corner;
  /** The side of a drawing. */
  side: number;
  across: number;
  /** So long each of them is shown. */
  times: readonly number[];
}

export interface ReelPicture {
  reel: number;
  /** Its place in the reel. */
  drawing: number;
  /** In pixels of the page. */
  place: { x: number; y: number; width: number; height: number };
  /** So long it is shown. */
  milliseconds: number;
}

export type ReelOrder =
  | { play: number }
  | { stop: number }
  | { forget: number }
  | { showFilm: string; corner: Corner }
  | { endFilm: true }
  | { forgetFilm: string };
