import sharp, { type Sharp } from 'sharp';
import type { Drawing } from './timeline.ts';

/** Renders drawings as pictures. */

/** A drawing in another size, drawn anew and not scaled. */
const sized = (svg: string, width: number, height = width) =>
  sharp(Buffer.from(svg.replace(/width="\S+" height="\S+"/, `width="${width}" height="${height}"`)));

export const png = (svg: string, width: number, height = width): Promise<Buffer> =>
  sized(svg, width, height).png({ compressionLevel: 9 }).toBuffer();

/** Whether a drawing reaches the edge of its picture, which would cut it off. */
export async function reachesEdge(svg: string): Promise<boolean> {
  const size = 256;
  const data = await sized(svg, size).ensureAlpha().raw().toBuffer();
  const edge = Array.from({ length: size }, (_, i) => [i, (size - 1) * size + i, i * size, i * size + size - 1]);
  return edge.flat().some((pixel) => data[pixel * 4 + 3]! > 10);
}

/** A WebP with all drawings in rows. Few colours make a small file, and are enough for flat tones. */
export async function strip(drawings: Drawing[], size: number, across: number): Promise<Buffer> {
  const rows = Array.from({ length: Math.ceil(drawings.length / across) }, (_, row) =>
    drawings.slice(row * across, (row + 1) * across),
  );
  const all = await grid(rows, [size, size], across);
  const reduced = await all.png({ palette: true, quality: 85, dither: 0, compressionLevel: 1 }).toBuffer();
  return sharp(reduced).webp({ lossless: true, effort: 6 }).toBuffer();
}

/** One picture with a cell for each drawing. Missing ones stay empty. */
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
