/*
 * Holds the written picture files against the catalog, the film tables and the drawing code. Most
 * tests read finished files from the public folder, so a changed drawing shows here only after its
 * files are written again. Sharp decodes them to raw pixels or gives their size, and the expected
 * numbers come from the catalog or stand in the test. Two tests also draw afresh: one to see a
 * cropped figure refused, one to compare new bytes with those on disk.
 */
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { listCharacterAssetPaths } from '../src/shared/characterResources/assets.ts';
import { frozenCharacterCatalog } from '../src/shared/characterResources/catalog.ts';
import { characterFaces } from '../src/shared/characterResources/faces.ts';
import { filmAcross, filmPath, filmScales, filmSize, filmTimesOf } from '../src/shared/characterResources/films.ts';
import { files, render } from './build.ts';
import { films } from './pictures.ts';

const project = join(import.meta.dirname, '..');
const shown = join(project, 'src/renderer/public');
const catalog = listCharacterAssetPaths();

/** The box of the pixels that can be seen. */
async function boxOf(path: string) {
  // With an alpha channel ensured, a pixel is four bytes and its alpha is the last of them.
  const { data, info } = await sharp(join(shown, path)).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  // The box begins inside out, so the first visible pixel sets all four edges. A picture with no
  // visible pixel keeps right and bottom at 0.
  const box = { left: info.width, top: info.height, right: 0, bottom: 0 };
  for (let pixel = 0; pixel < info.width * info.height; pixel++) {
    // An alpha of 10 or less out of 255 counts as empty, so a faint trace does not widen the box.
    if (data[pixel * 4 + 3]! <= 10) continue;
    const [x, y] = [pixel % info.width, Math.floor(pixel / info.width)];
    box.left = Math.min(box.left, x);
    box.top = Math.min(box.top, y);
    // Right and bottom lie just past the last pixel, so that right minus left is the width: a lone
    // pixel at x 5 gives 5 and 6.
    box.right = Math.max(box.right, x + 1);
    box.bottom = Math.max(box.bottom, y + 1);
  }
  return box;
}

test('every picture of the catalog is there, each another one, and nothing else', async () => {
  // A film has one file for each scale and none under its catalog path; a still has its path as
  // its file.
  const wanted = catalog.flatMap((path) => (films.has(path) ? filmScales.map((scale) => filmPath(path, scale)) : path));
  const entries = await readdir(join(shown, 'assets'), { recursive: true, withFileTypes: true });
  const there = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // Both lists are sorted because the order of a directory listing means nothing here. A leftover
  // file fails this as surely as a lacking one.
  expect(there.sort()).toEqual(wanted.map((path) => join(shown, path)).sort());
  const hashes = await Promise.all(
    there.map(async (file) =>
      createHash('sha256')
        .update(await readFile(file))
        .digest('hex'),
    ),
  );
  // Files with the same bytes share a hash and make the set smaller than the list.
  expect(new Set(hashes).size).toBe(wanted.length);
});

test('films last as long as the catalog says, to the millisecond, and have a place for each drawing', async () => {
  // The loop below gathers only reactions and ambient motions, so the length of this film is
  // entered by hand.
  const lengths = new Map([['assets/reactions/17-cheer-up.gif', 1200]]);
  for (const { reactions, ambientMotions } of Object.values(frozenCharacterCatalog.characters)) {
    const clips = [...Object.values(reactions), ...Object.values(ambientMotions)];
    for (const { animatedPath, cycleMs } of clips) lengths.set(animatedPath, cycleMs);
  }
  expect([...films.keys()].sort()).toEqual([...lengths.keys()].sort());
  for (const [path, length] of lengths) {
    const times = filmTimesOf(path);
    expect(
      times.reduce((sum, ms) => sum + ms),
      path,
    ).toBe(length);
    expect(times.length >= 8 && times.every((ms) => ms >= 20), path).toBe(true);
    for (const scale of filmScales) {
      const { width, height } = await sharp(join(shown, filmPath(path, scale))).metadata();
      const side = filmSize * scale;
      // Drawings fill a sheet row by row and the last row may stay partly empty, hence the
      // rounding up: with 5 across, 12 drawings would take 3 rows.
      expect([width, height], path).toEqual([side * filmAcross, side * Math.ceil(times.length / filmAcross)]);
    }
  }
});

test('the fin and the buds come off the still picture in one piece', async () => {
  // Turns corners parted by spaces into a closed path: `1,2 3,4 5,6` becomes `M1,2L3,4L5,6Z`.
  const corners = (polygon: string) => `M${polygon.split(' ').join('L')}Z`;
  for (const [id, markerColour, bodyColour] of [
    ['mossbell', 'ff8468', 'bdf2a8'],
    ['brindel', 'ff6283', 'a698bf'],
  ] as const) {
    const { pieces } = characterFaces[id];
    const neutral = await readFile(join(shown, frozenCharacterCatalog.characters[id].renderer.neutralPath));
    // Tells whether the marker's and the body's colour, in that order, occur fully opaque within
    // the clip.
    const coloursIn = async (clip: string) => {
      const picture = `<image href="data:image/png;base64,${neutral.toString('base64')}" width="1024" height="1024"/>`;
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="1024" height="1024"><clipPath id="part"><path clip-rule="evenodd" d="${clip}"/></clipPath><g clip-path="url(#part)">${picture}</g></svg>`;
      // The whole picture sits in the SVG as one very long attribute, which sharp's usual limits
      // can refuse.
      const pixels = await sharp(Buffer.from(svg), { unlimited: true }).ensureAlpha().raw().toBuffer();
      return [markerColour, bodyColour].map((colour) => pixels.includes(Buffer.from(`${colour}ff`, 'hex')));
    };
    expect(await coloursIn(pieces.map(({ piece }) => corners(piece)).join('')), id).toEqual([true, false]);
    // Under the even-odd rule a hole inside the page's rectangle is left out, so this clip is
    // everything but the holes. The answer must be the reverse of the one for the pieces.
    const body = `M0 0H1024V1024H0Z${pieces.map(({ hole }) => corners(hole)).join('')}`;
    expect(await coloursIn(body), id).toEqual([false, true]);
  }
});

test('a picture that is cut off is not written', async () => {
  const picture = { id: 'mossbell', size: 64 } as const;
  // The same picture unshifted must succeed, which shows that the shift alone causes the refusal
  // below.
  await expect(render('here.png', { ...picture, pose: {} })).resolves.toBeInstanceOf(Buffer);
  await expect(render('away.png', { ...picture, pose: { shift: 100 } })).rejects.toThrow('away.png is cut off');
});

test('the neutral pictures fill their boxes to the pixel', async () => {
  for (const { toss } of Object.values(frozenCharacterCatalog.characters)) {
    const { x, y, width, height } = toss.alphaBounds;
    const { width: side = 0 } = await sharp(join(shown, toss.assetPath)).metadata();
    // The catalog gives the box on a page 1024 wide, while the file may be smaller. An edge at 512
    // belongs at 256 in a file 512 wide, give or take one pixel.
    const box = Object.entries({ left: x, top: y, right: x + width, bottom: y + height });
    const drawn = await boxOf(toss.assetPath);
    for (const [edge, place] of box)
      expect(Math.abs(drawn[edge as keyof typeof drawn] - (place / 1024) * side), edge).toBeLessThanOrEqual(1);
  }
});

test('on the pitch both are as large as the game takes them to be, with their foot on the ground', async () => {
  for (const [id, wide] of [
    ['mossbell', 540],
    ['brindel', 605],
  ] as const) {
    const { moveLeft, moveRight } = frozenCharacterCatalog.characters[id].football;
    for (const path of [moveLeft, moveRight]) {
      const { left, top, right, bottom } = await boxOf(path);
      // For a width of 540 anything above 505 and below 575 passes. The foot is held much tighter,
      // to 2 pixels around 850.
      expect(Math.abs(right - left - wide), path).toBeLessThan(35);
      expect(Math.abs(bottom - top - 485), path).toBeLessThanOrEqual(25);
      expect(Math.abs(bottom - 850), path).toBeLessThanOrEqual(2);
    }
  }
});

test('the tool draws the same bytes again', async () => {
  const sample = [
    'vantrel-pet-neutral.png',
    'avatar-64.png',
    '17-cheer-up-1x.webp',
    'filmTimes.json',
    'tray-16.png',
    'app-256.png',
    'mossbell/manifest.json',
  ];
  for (const [path, make] of files()) {
    // Only the sampled files are made, since drawing them all would take far longer.
    if (!sample.some((name) => path.endsWith(name))) continue;
    expect((await make()).equals(await readFile(join(project, path))), path).toBe(true);
  }
}, 60_000);
