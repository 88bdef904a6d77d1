import { path, type Shape } from '../parts/shapes.ts';
import type { Tones } from '../pen.ts';

/** What the landscapes of the rest screen are drawn with: the characters' two flat tones, with a softer line or none. */

export const ink = '#38213f';

/** Random numbers for irregular shapes, the same in every run. */
export function chance(seed: number): (from: number, to: number) => number {
  let state = seed;
  return (from, to) => {
    state = (state * 48271) % 2147483647;
    return from + ((to - from) * state) / 2147483647;
  };
}

export const picture = (width: number, height: number, drawing: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${drawing}</svg>\n`;

/**
 * A picture that repeats without a seam: what reaches beyond one edge comes in at the other. Later drawings lie over
 * all earlier ones, also across the edge.
 */
export const tile = (width: number, height: number, drawings: readonly string[]): string =>
  picture(
    width,
    height,
    drawings
      .map(
        (drawing, i) =>
          `<g id="d${i}">${drawing}</g><use href="#d${i}" x="${-width}"/><use href="#d${i}" x="${width}"/>`,
      )
      .join(''),
  );

export const flat = (points: Shape, colour: string): string => `<path d="${path(points)}" fill="${colour}"/>`;

export const box = (x: number, y: number, width: number, height: number, colour: string, round = 0): string =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${round}" fill="${colour}"/>`;

export const disc = (x: number, y: number, radius: number, colour: string, opacity = 1): string =>
  `<circle cx="${x}" cy="${y}" r="${radius}" fill="${colour}"${opacity < 1 ? ` opacity="${opacity}"` : ''}/>`;

/** A line with straight parts. Corners are written as `x y`, one after the other. */
export const straight = (points: string, colour: string, width: number): string =>
  `<polyline points="${points}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;

export const stroke = (points: Shape, colour: string, width: number): string =>
  `<path d="${path(points, false)}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;

/** A shape in two tones, lit from the upper left; with a line it is a thing, without one a part of the land. */
export function solid(points: Shape, [light, shade]: Tones, depth: readonly [number, number], line = 0): string {
  const d = path(points);
  const id = `in${d.replace(/\D+/g, '').slice(0, 24)}`;
  return [
    `<clipPath id="${id}"><path d="${d}"/></clipPath><path d="${d}" fill="${shade}"/>`,
    `<g clip-path="url(#${id})"><path d="${d}" fill="${light}" transform="translate(${-depth[0]} ${-depth[1]})"/></g>`,
    line ? `<path d="${d}" fill="none" stroke="${ink}" stroke-width="${line}" stroke-linejoin="round"/>` : '',
  ].join('');
}

/**
 * Land below a line that ends at the height where it began. Its waves are written as `3 14 1`: how many to a tile,
 * how high, and how far along they begin.
 */
export function land(width: number, bottom: number, height: number, ...waves: string[]): Shape {
  const steps = 36;
  const rise = (step: number) =>
    waves.reduce((sum, wave) => {
      const [count = 0, high = 0, phase = 0] = wave.split(' ').map(Number);
      return sum + high * Math.sin((2 * Math.PI * count * step) / steps + phase);
    }, 0);
  const ridge = Array.from({ length: steps + 5 }, (_, i) => {
    const step = i - 2;
    return [(width * step) / steps, height - rise(step), i === 0 || i === steps + 4] as const;
  });
  return [[ridge[0]![0], bottom, true], ...ridge, [ridge.at(-1)![0], bottom, true]];
}

/** A round clump of leaves. */
export function crown(x: number, y: number, wide: number, high: number, between: ReturnType<typeof chance>): Shape {
  const lobes = Math.max(5, Math.round((wide + high) / 34));
  const turn = between(0, 1);
  return Array.from({ length: lobes * 2 }, (_, i) => {
    const angle = (Math.PI * (i + turn)) / lobes;
    const far = i % 2 ? 0.84 : between(0.98, 1.1);
    return [x + Math.cos(angle) * wide * far, y + Math.sin(angle) * high * far, i % 2 === 1];
  });
}
