/*
 * Makes the icons of the tray and the application from the same figure that the rig draws. A tray
 * icon is that figure in a closer frame with a heavier line; the application icon sets it as a
 * nested picture into a hand-built tile.
 */
import { path, type Shape, shape } from './parts/shapes.ts';
import type { Pose } from './pose.ts';
import { draw } from './rig.ts';

/** Places a drawing within a larger one. */
export const inset = (svg: string, x: number, y: number, width: number): string =>
  svg.replace(/width="\S+" height="\S+"/, `x="${x}" y="${y}" width="${width}" height="${width}" overflow="visible"`);

/** The smaller the icon, the heavier the line; in the smallest ones the eyes fall on whole pixels. */
const trays: Record<number, Pose> = {
  16: { frame: [170, 74, 821, 821], line: 58, face: { eyes: 'bead', eyeSize: 1.2, mouth: 'none' } },
  22: { frame: [166, 85, 806, 806], line: 48, face: { eyes: 'bead', eyeSize: 1.15, mouth: 'none' } },
  32: { frame: [164, 92, 820, 820], line: 42, face: { eyeSize: 1.2 } },
  48: { frame: [164, 92, 820, 820], line: 36, face: { eyeSize: 1.15 } },
};

export function trayIcon(size: number): string {
  // A size that is not in the table gets the rig's own frame and line.
  const { face, ...pose } = trays[size] ?? {};
  // The face is merged by itself, so the table can add bead eyes and still keep the upward gaze.
  return draw('mossbell', { ...pose, squash: -0.08, marker: 46, face: { gaze: [0, -10], ...face } });
}

/** Mossbell on a tile that is a piece of Brindel's shell. */
export function appIcon(): string {
  const tile = 'x="16" y="16" width="480" height="480" rx="116"';
  const gloss = shape('62 190 80 122 128 74 178 62 190 78 176 96 130 118 104 156 92 200 74 208');
  const star = (far: number): Shape =>
    Array.from({ length: 10 }, (_, i) => {
      // The points are 36 degrees apart; with a reach of 56 the notches lie at about 35.
      const angle = (i * Math.PI) / 5 - 1.1;
      const reach = i % 2 ? far * 0.62 : far;
      return [408 + reach * Math.cos(angle), 112 + reach * Math.sin(angle)];
    });
  const figure = draw('mossbell', { line: 26, squash: -0.06, marker: 12, face: { eyeSize: 1.08, gaze: [0, -8] } });
  // The figure, 640 wide from -62, 44, runs past the tile and is clipped to it. The border comes
  // after the clipped group, so its full width of 14 shows, from 9 to 503.
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" width="512" height="512" viewBox="0 0 512 512">',
    `<clipPath id="tile"><rect ${tile}/></clipPath><g clip-path="url(#tile)"><rect ${tile} fill="#786999"/>`,
    `<rect x="-24" y="-24" width="490" height="490" rx="130" fill="#a698bf"/><path d="${path(gloss)}" fill="#cfc5e1"/>`,
    `<path d="${path(star(56))}" fill="#786999"/><path d="${path(star(31))}" fill="#483663"/>`,
    `${inset(figure, -62, 44, 640)}</g><rect ${tile} fill="none" stroke="#38213f" stroke-width="14"/></svg>`,
  ].join('');
}
