/**
 * node art/build.ts [part of a path]
 *
 * Draws every picture of the product, or those whose path holds the given words. The same drawings always give
 * the same bytes.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { appIcon, trayIcon } from './icons.ts';
import { gif, png, reachesEdge, webp } from './parts/film.ts';
import { drawings } from './parts/timeline.ts';
import { type Picture, pictures } from './pictures.ts';
import { draw } from './rig.ts';
import { contactSheet, scene } from './sheets.ts';

export async function render(path: string, { id, size, ...shown }: Picture): Promise<Buffer> {
  const drawn = 'pose' in shown ? [{ svg: draw(id, shown.pose), ms: 0 }] : drawings(id, shown.clip);
  for (const [i, { svg }] of drawn.entries()) {
    if (await reachesEdge(svg)) throw new Error(`${path} is cut off in drawing ${i}`);
  }
  if ('pose' in shown) return png(drawn[0]!.svg, size);
  return (path.endsWith('.gif') ? gif : webp)(drawn, { size, loop: shown.clip.loop ? 0 : 1 });
}

/** Every file that the tool writes, by its path in the project. */
export function* files(): Generator<readonly [path: string, make: () => Promise<Buffer>]> {
  for (const [path, picture] of pictures) yield [`src/renderer/public/${path}`, () => render(path, picture)];
  for (const size of [16, 22, 32, 48]) yield [`resources/icons/tray-${size}.png`, () => png(trayIcon(size), size)];
  for (const size of [256, 512]) yield [`resources/icons/app-${size}.png`, () => png(appIcon(), size)];
  yield ['docs/pictures/scene.png', () => png(scene(), 1200, 480)];
  yield ['docs/pictures/characters.png', contactSheet];
}

if (import.meta.main) {
  const wanted = process.argv[2] ?? '';
  for (const [path, make] of files()) {
    if (!path.includes(wanted)) continue;
    const file = join(import.meta.dirname, '..', path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, await make());
  }
}
