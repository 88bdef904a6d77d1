import cairo from 'cairo';

/** How many pixels belong to only one of the two. */
export function difference(one: cairo.Region, other: cairo.Region): number {
  const either = new cairo.Region();
  either.union(one);
  either.xor(other);
  let pixels = 0;
  for (let index = 0; index < either.numRectangles(); index++) {
    const { width, height } = either.getRectangle(index);
    pixels += width * height;
  }
  return pixels;
}
