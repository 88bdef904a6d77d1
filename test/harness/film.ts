import type { VirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { Rectangle } from '../../src/shell/desktop.ts';

type Picture = Awaited<ReturnType<VirtualScreen['look']>>;

export interface Frame<Seen> {
  seen: Seen;
  /** When it was seen first, as `performance.now()` tells it. */
  since: number;
  /** Shortest time for which it can have been on the screen. */
  ms: number;
}

/** Reads the screen as often as the machine allows while `during` runs, and returns each new picture. */
export async function film<Seen>(
  screen: VirtualScreen,
  read: (picture: Picture) => Seen,
  during: () => Promise<unknown>,
): Promise<Frame<Seen>[]> {
  const frames: Frame<Seen>[] = [];
  let isOver = false;
  const over = during().finally(() => {
    isOver = true;
  });
  let last = { pixels: Buffer.alloc(0), since: 0 };
  while (!isOver) {
    const picture = await screen.look();
    const now = performance.now();
    const pixels = Buffer.from(picture.pixels.buffer);
    const frame = frames.at(-1);
    if (frame && pixels.equals(last.pixels)) frame.ms = now - last.since;
    else {
      frames.push({ seen: read(picture), since: now, ms: 0 });
      last = { pixels, since: now };
    }
  }
  await over;
  return frames;
}

/** The smallest rectangle around all pixels of one colour. */
export function boxOf({ width, pixels }: Picture, [red, green, blue]: readonly number[]): Rectangle | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -1, -1];
  for (let at = 0, pixel = 0; at < pixels.length; at += 3, pixel++) {
    if (pixels[at] !== red || pixels[at + 1] !== green || pixels[at + 2] !== blue) continue;
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x), Math.max(bottom, y)];
  }
  return right < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}
