/**
 * node art/sheets.ts [part of a name]
 *
 * Writes film strips of the animations to out/sheets, to look at. The bar under a drawing is as long as it lasts.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import sharp, { type OverlayOptions } from 'sharp';
import { knownCharacterIds } from '../src/shared/values.ts';
import { inset } from './icons.ts';
import { png } from './parts/film.ts';
import { type Drawing, drawings } from './parts/timeline.ts';
import { ambientClips, reactionClips, stills } from './pictures.ts';
import type { Pose } from './pose.ts';
import { draw } from './rig.ts';

/** As large as the pet is on the screen. */
const cell = 155;
const light = '#ffffff';
const dark = '#2a2c31';

/**
 * A plain area in the form that sharp takes both as a picture of its own and as the input of an
 * overlay. `sheet` uses it for the base, the grounds and the bars.
 */
const plane = (width: number, height: number, background: string) =>
  ({ create: { width, height, channels: 4, background } }) as const;

/** Drawings in rows, on one ground after the other. */
async function sheet(shown: readonly Drawing[], across: number, grounds: readonly string[]): Promise<Buffer> {
  const width = Math.min(across, shown.length) * cell;
  // Each row has 8 pixels more than a drawing: 2 of space, the bar of 4, and 2 below it. For 23
  // drawings, 10 across, a ground measures 1550 by 489.
  const height = Math.ceil(shown.length / across) * (cell + 8);
  // Each drawing is turned into pixels once and then laid on every ground.
  const drawn = await Promise.all(shown.map(({ svg }) => png(svg, cell)));
  // Later layers cover earlier ones, so each ground has to precede its drawings. On the second
  // ground of 23 drawings, number 12 lies at 310 and 489 + 163 = 652.
  const layers: OverlayOptions[] = grounds.flatMap((ground, g) => [
    { input: plane(width, height, ground), left: 0, top: g * height },
    ...drawn.flatMap((input, i) => {
      const [left, top] = [(i % across) * cell, g * height + Math.floor(i / across) * (cell + 8)];
      // One pixel stands for two milliseconds. The bar ends at the width of the cell, so times of
      // 310 ms and more look alike. Stills last 0 ms and get no bar.
      const bar = Math.min(cell, Math.round((shown[i]?.ms ?? 0) / 2));
      return [{ input, left, top }, ...(bar ? [{ input: plane(bar, 4, '#e2554f'), left, top: top + cell + 2 }] : [])];
    }),
  ]);
  return sharp(plane(width, height * grounds.length, light))
    .composite(layers)
    .png({ compressionLevel: 9 })
    .toBuffer();
}

/** Every still picture of both characters, on light and on dark ground. */
export function contactSheet(): Promise<Buffer> {
  return sheet(
    [...stills.values()].map(({ id, pose }) => ({ svg: draw(id, pose), ms: 0 })),
    10,
    [light, dark],
  );
}

/** The README's picture: both on the edge of a window, one leaping for the pointer, the other watching. */
export function scene(): string {
  const ink = '#38213f';
  const text = (x: number, width: number, colour: string) =>
    `<rect x="${x}" y="456" width="${width}" height="14" rx="7" fill="${colour}"/>`;
  // The drawings are 1024 wide with their ground at 845. Scaled to 400, the ground is about 330
  // down, so the picture begins near 42 and the feet meet the window's edge at 372.
  const stands = (drawing: string, x: number, width: number) => inset(drawing, x, 372 - (845 / 1024) * width, width);
  const dots = ['#ff8468', '#ffc861', '#58c39a'].map(
    (colour, i) => `<circle cx="${206 + i * 34}" cy="402" r="10" fill="${colour}"/>`,
  );
  const leaping: Pose = {
    lift: 60,
    air: 0.9,
    squash: -0.07,
    lean: 9,
    marker: 36,
    drag: [-10, 20],
    face: { eyeSize: 1.12, mouth: 'open', gaze: [14, -22], look: [1, -1] },
  };
  const watching: Pose = {
    shell: [-8, 4, 12],
    hood: 0.27,
    squash: 0.03,
    face: { lids: [0.1, 0.3], look: [-1, 0], gaze: [-14, 4] },
  };
  // The window goes on to 500, below the picture's 480, so it seems to continue. Both characters
  // follow it and stand in front of its edge.
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="480" viewBox="0 0 1200 480">',
    '<rect width="1200" height="480" fill="#ffe9cb"/><circle cx="600" cy="470" r="420" fill="#ffdcae"/>',
    '<circle cx="600" cy="470" r="300" fill="#ffcf98"/>',
    `<path d="M160 500V404Q160 372 192 372H1008Q1040 372 1040 404V500Z" fill="#fffaf2" stroke="${ink}" stroke-width="9"/>`,
    `<path d="M160 432H1040" stroke="${ink}" stroke-width="7"/>${dots.join('')}`,
    text(206, 150, '#cfc5e1') + text(372, 230, '#bdf2a8') + text(618, 90, '#ffb0bd') + text(724, 180, '#cfc5e1'),
    stands(draw('mossbell', leaping), 206, 400) + stands(draw('brindel', watching), 622, 370),
    '<path d="M0 0L0 62L15 48L26 74L39 68L28 43L49 42Z" transform="translate(590 42) rotate(-8) scale(1.15)"',
    ` fill="#fff" stroke="${ink}" stroke-width="7.5" stroke-linejoin="round"/></svg>`,
  ].join('');
}

// Strips are written only when the file is run directly; importing `contactSheet` or `scene`
// leaves the disk alone.
if (import.meta.main) {
  const folder = join(import.meta.dirname, '../out/sheets');
  await mkdir(folder, { recursive: true });
  for (const [name, both] of Object.entries({ ...reactionClips, ...ambientClips })) {
    for (const id of knownCharacterIds) {
      const file = `${name}-${id}.png`;
      // Compares with the whole file name, so the id of a character selects as well as the name of
      // a clip. Skipped strips are not drawn at all.
      if (!file.includes(process.argv[2] ?? '')) continue;
      await sharp(await sheet(drawings(id, both[id]), 10, [light])).toFile(join(folder, file));
    }
  }
}
