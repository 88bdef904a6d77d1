/**
 * node art/build.ts [part of a path]
 *
 * Draws every picture of the product, or those whose path holds the given words. The same drawings always give
 * the same bytes.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { filmAcross, filmPath, filmScales, filmSize } from '../src/shared/characterResources/films.ts';
import { appIcon, trayIcon } from './icons.ts';
import { nativePetFiles } from './nativePets.ts';
import { png, reachesEdge, strip } from './parts/film.ts';
import { drawings } from './parts/timeline.ts';
import { type Film, films, type Still, stills } from './pictures.ts';
import { draw } from './rig.ts';
import { pitch } from './scenery/pitch.ts';
import { distant, foreground, midground, sky, track } from './scenery/playground.ts';
import { contactSheet, scene } from './sheets.ts';

/**
 * The drawing is checked before it is turned into pixels, so a figure that is cut off ends in an
 * error and not in a picture.
 */
export async function render(path: string, { id, pose, size }: Still): Promise<Buffer> {
  const svg = draw(id, pose);
  await assertWhole(path, [svg]);
  return png(svg, size);
}

async function renderFilm(path: string, { id, clip }: Film, scale: number): Promise<Buffer> {
  const drawn = drawings(id, clip);
  await assertWhole(
    path,
    drawn.map(({ svg }) => svg),
  );
  return strip(drawn, filmSize * scale, filmAcross);
}

/**
 * Stops at the first drawing that touches the edge. The number in the message counts from 0, so a
 * still picture always reports drawing 0.
 */
async function assertWhole(path: string, drawn: string[]): Promise<void> {
  for (const [i, svg] of drawn.entries()) {
    if (await reachesEdge(svg)) throw new Error(`${path} is cut off in drawing ${i}`);
  }
}

/** How long each drawing stands, by the path of its film. */
function filmTimes(): Buffer {
  // The times are the same at every scale, so the key is the film's plain path, without folder or
  // scale. The value is one string of milliseconds with spaces between.
  const times = [...films].map(([path, { id, clip }]) => {
    return [
      path,
      drawings(id, clip)
        .map(({ ms }) => ms)
        .join(' '),
    ] as const;
  });
  return Buffer.from(`${JSON.stringify(Object.fromEntries(times), null, 2)}\n`);
}

/** Every file that the tool writes, by its path in the project. */
export function* files(): Generator<readonly [path: string, make: () => Promise<Buffer>]> {
  // Each path comes with a function that has yet to run, so leaving a file out costs no drawing.
  const pages = 'src/renderer/public';
  for (const [path, still] of stills) yield [`${pages}/${path}`, () => render(path, still)];
  for (const [path, film] of films) {
    for (const scale of filmScales) yield [`${pages}/${filmPath(path, scale)}`, () => renderFilm(path, film, scale)];
  }
  // The file takes the name of the function, so renaming one of these functions also renames its
  // picture.
  for (const scenery of [sky, distant, midground, track, foreground, pitch])
    yield [`${pages}/rest/${scenery.name}.svg`, async () => Buffer.from(scenery())];
  yield ['src/shared/characterResources/filmTimes.json', async () => filmTimes()];
  for (const size of [16, 22, 32, 48]) yield [`resources/icons/tray-${size}.png`, () => png(trayIcon(size), size)];
  for (const size of [256, 512]) yield [`resources/icons/app-${size}.png`, () => png(appIcon(), size)];
  yield* nativePetFiles();
  yield ['docs/pictures/scene.png', () => png(scene(), 1200, 480)];
  yield ['docs/pictures/characters.png', contactSheet];
}

if (import.meta.main) {
  // Without an argument the word is empty, and every path contains the empty string, so everything
  // is drawn.
  const wanted = process.argv[2] ?? '';
  for (const [path, make] of files()) {
    if (!path.includes(wanted)) continue;
    const file = join(import.meta.dirname, '..', path);
    await mkdir(dirname(file), { recursive: true });
    // The picture is finished before its file is opened. If making it fails, the run ends there:
    // the old file stays as it was, and those written earlier remain.
    await writeFile(file, await make());
  }
}
