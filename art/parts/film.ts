import sharp, { type Sharp } from 'sharp';
import type { Drawing } from './timeline.ts';

/** From drawings to files. */

type Colour = readonly [red: number, green: number, blue: number];

/** A drawing in another size, drawn anew and not scaled. */
const sized = (svg: string, width: number, height = width) =>
  sharp(Buffer.from(svg.replace(/width="\S+" height="\S+"/, `width="${width}" height="${height}"`)));

export const png = (svg: string, width: number, height = width): Promise<Buffer> =>
  sized(svg, width, height).png({ compressionLevel: 9 }).toBuffer();

/** A drawing that reaches the edge of its picture would be cut off there. */
export async function reachesEdge(svg: string): Promise<boolean> {
  const size = 256;
  const data = await sized(svg, size).ensureAlpha().raw().toBuffer();
  const edge = Array.from({ length: size }, (_, i) => [i, (size - 1) * size + i, i * size, i * size + size - 1]);
  return edge.flat().some((pixel) => data[pixel * 4 + 3]! > 10);
}

/** Frames below each other, as sharp takes them. */
const film = (frames: Buffer[], size: number): Sharp =>
  sharp(Buffer.concat(frames), {
    raw: { width: size, height: size * frames.length, channels: 4, pageHeight: size },
    limitInputPixels: false,
  });

const colour = (hex: string): Colour => {
  const value = Number.parseInt(hex.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
};

/** The colours that it is drawn with, and those between each of them and the colour of its lines. */
function palette(drawings: Drawing[], between: number[]): Colour[] {
  const lines = drawings.flatMap(({ svg }) => svg.match(/(?<=stroke=")#\w{6}/g) ?? []);
  const all = drawings.flatMap(({ svg }) => svg.match(/(?<=")#\w{6}(?=")/g) ?? []);
  const [ink, ...flat] = [...new Set([...lines, ...all])].map(colour);
  const mixed = between.flatMap((part) =>
    flat.map((each): Colour => {
      const mix = (i: 0 | 1 | 2) => Math.round(each[i] + (ink![i] - each[i]) * part);
      return [mix(0), mix(1), mix(2)];
    }),
  );
  return [ink!, ...flat, ...mixed];
}

/** Gives every pixel the nearest colour of a palette and one of a few steps of transparency: small files. */
function reducer(colours: Colour[], steps: number) {
  const known = new Map<number, Colour>();
  const nearest = (red: number, green: number, blue: number) => {
    const far = (each: Colour) => (each[0] - red) ** 2 + (each[1] - green) ** 2 + (each[2] - blue) ** 2;
    return colours.reduce((best, each) => (far(each) < far(best) ? each : best));
  };
  return async ({ svg }: Drawing, size: number): Promise<Buffer> => {
    const data = await sized(svg, size).ensureAlpha().raw().toBuffer();
    for (let i = 0; i < data.length; i += 4) {
      const alpha = (Math.round((data[i + 3]! / 255) * steps) / steps) * 255;
      if (!alpha) {
        data.fill(0, i, i + 4);
        continue;
      }
      const key = data.readUIntBE(i, 3);
      const found = known.get(key) ?? nearest(data[i]!, data[i + 1]!, data[i + 2]!);
      known.set(key, found);
      data.set([...found, alpha], i);
    }
    return data;
  };
}

/** `loop`: how often it plays, 0 for ever. */
export interface FilmOptions {
  size: number;
  loop: number;
}

export async function gif(drawings: Drawing[], { size, loop }: FilmOptions): Promise<Buffer> {
  const colours = palette(drawings, [0.25, 0.5, 0.75]);
  const reduced = reducer(colours, 1);
  const frames: Buffer[] = [];
  for (const drawing of drawings) frames.push(await reduced(drawing, size));
  // A first frame with all colours makes them the one palette of the file; the second pass leaves it out again.
  const chart = Buffer.alloc(size * size * 4);
  for (const [i, each] of colours.entries()) chart.set([...each, 255], i * 4);
  const all = await film([chart, ...frames], size)
    .gif({ dither: 0, interPaletteMaxError: 256, keepDuplicateFrames: true })
    .toBuffer();
  return sharp(all, { page: 1, pages: -1, limitInputPixels: false })
    .gif({ reuse: true, dither: 0, keepDuplicateFrames: true, delay: drawings.map(({ ms }) => ms), loop })
    .toBuffer();
}

export async function webp(drawings: Drawing[], { size, loop }: FilmOptions): Promise<Buffer> {
  const reduced = reducer(palette(drawings, [0.25, 0.5, 0.75]), 4);
  const frames: Buffer[] = [];
  for (const drawing of drawings) frames.push(await reduced(drawing, size));
  return film(frames, size)
    .webp({ lossless: true, effort: 6, delay: drawings.map(({ ms }) => ms), loop })
    .toBuffer();
}

/** Rows of drawings as one picture with cells of a size; what is not drawn stays empty. */
export async function grid(rows: Drawing[][], [width, height]: [number, number], across: number): Promise<Sharp> {
  const cells = rows.flatMap((row, down) => row.map(({ svg }, right) => ({ svg, right, down })));
  const layers = await Promise.all(
    cells.map(async ({ svg, right, down }) => ({
      input: await png(svg, width, height),
      left: right * width,
      top: down * height,
    })),
  );
  const create = { width: width * across, height: height * rows.length, channels: 4, background: '#0000' } as const;
  return sharp({ create }).composite(layers);
}
