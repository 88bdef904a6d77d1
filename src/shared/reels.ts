/**
 * What a page repeats can be shown again from pictures, without a word to the page. A desktop that draws pages at no
 * cost offers no keeper.
 */
export interface ReelKeeper {
  /** Puts what is seen at that place now into a reel. Fails when nothing can be seen there. */
  record(picture: ReelPicture): Promise<unknown>;
  /** Shows the pictures of a reel one after the other, and then the page again. */
  play(reel: number): void;
  stop(): void;
  forget(reel: number): void;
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

export type ReelOrder = { play: number } | { stop: true } | { forget: number };
