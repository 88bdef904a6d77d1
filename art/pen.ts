import type { CharacterFace, Point } from '../src/shared/characterResources/faces.ts';
import { drawFace } from './parts/face.ts';
import { type Mover, moved, path, rotate, type Shape, shape } from './parts/shapes.ts';
import { outlineWidth, rimWidth, type Stance } from './parts/stance.ts';
import { type BodyPose, type Pose, restingBody } from './pose.ts';

export type Tones = readonly [light: string, shade: string];

/** How a part is lit: from the upper left, with a shade so wide, or where `lit` says. */
export interface PartLook {
  depth?: Point;
  lit?: Shape;
  /** Drawn on the part and cut off at its edge. */
  inside?: string;
  root?: Point | undefined;
}

const spanner = shape(
  '-24 60 0 80 24 60 22 -70 62 -112 66 -168 32 -200! 28 -146! -28 -146! -32 -200! -66 -168 -62 -112 -22 -70',
);

/** Puts a character's parts on the page, each bent and turned as the pose says. */
export class Pen {
  /** The pose as the drawing sees it: what slips to the right in a mirrored view slips to the drawing's left. */
  readonly pose: BodyPose;
  readonly mirrored: boolean;
  readonly #stance: Stance;
  readonly #face: { inside: string; features: string };
  readonly #ink: string;
  readonly #line: number;
  readonly #prefix: string;
  readonly #edges: string[] = [];
  #ids = 0;

  /** The prefix begins all ids, for pictures that stand in one page. */
  constructor(sketch: Pose, stance: Stance, face: CharacterFace, prefix: string) {
    const pose = { ...restingBody, ...sketch };
    const way = stance.mirrored ? -1 : 1;
    const [right, down, degrees] = pose.shell;
    this.pose = {
      ...pose,
      drag: [pose.drag[0] * way, pose.drag[1]],
      shell: [right * way, down, degrees * way],
      tuft: pose.tuft * way,
    };
    this.mirrored = stance.mirrored;
    this.#stance = stance;
    this.#ink = face.colours.ink;
    this.#line = sketch.line ?? outlineWidth;
    this.#prefix = prefix;
    const places = sketch.face === null ? undefined : stance.view.face;
    this.#face = places ? drawFace(face, places, sketch.face ?? {}, pose, stance) : { inside: '', features: '' };
  }

  /** Everything that was outlined, once more and wider, to lie under the figure. */
  rim(colour: string): string {
    const width = this.#line + 2 * rimWidth;
    return `<path d="${this.#edges.join('')}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linejoin="round"/>`;
  }

  flat(points: Shape, colour: string, root?: Point): string {
    return `<path d="${path(this.#place(points, root))}" fill="${colour}"/>`;
  }

  line(points: Shape, colour: string, width: number, root?: Point): string {
    const d = path(this.#place(points, root), false);
    return `<path d="${d}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
  }

  outline(points: Shape, root?: Point): string {
    const d = path(this.#place(points, root));
    this.#edges.push(d);
    return `<path d="${d}" fill="none" stroke="${this.#ink}" stroke-width="${this.#line}" stroke-linejoin="round"/>`;
  }

  /** What is drawn in a shape and cut off at its edge. */
  within(points: Shape, drawing: string, root?: Point): string {
    const id = `${this.#prefix}-${++this.#ids}`;
    const d = path(this.#place(points, root));
    return `<clipPath id="${id}"><path d="${d}"/></clipPath><g clip-path="url(#${id})">${drawing}</g>`;
  }

  /** A part with its outline, in two tones. */
  part(points: Shape, [light, shade]: Tones, { depth = [0, 0], lit, inside = '', root }: PartLook): string {
    const d = path(this.#place(points, root));
    const bright = lit
      ? this.flat(lit, light, root)
      : `<path d="${d}" fill="${light}" transform="translate(${-depth[0]} ${-depth[1]})"/>`;
    return this.within(points, `<path d="${d}" fill="${shade}"/>${bright}${inside}`, root) + this.outline(points, root);
  }

  /** The spanner on its way from a point behind the body to its grip. */
  tool(from: Point, to: Point, degrees: number, root?: Point): string {
    const { tool } = this.pose;
    if (!tool) return '';
    const at: Point = [from[0] + (to[0] - from[0]) * tool, from[1] + (to[1] - from[1]) * tool];
    const held = moved(spanner, (x, y) => rotate([at[0] + x, at[1] + y], at, degrees));
    return this.part(held, ['#dfe6ee', '#9fb0c0'], { depth: [10, 6], root });
  }

  /** The part of the face that is cut off at the edge of the body. */
  faceInBody(): string {
    return this.#face.inside;
  }

  /** The rest of the face, over the body. */
  features(): string {
    return this.#face.features;
  }

  /** With a root the shape keeps its form and only follows that point of the body. */
  #place(points: Shape, root?: Point): Shape {
    const { onPage, move, tilt, ground } = this.#stance;
    if (!root) return moved(moved(points, onPage), move);
    const { size, lift } = this.pose;
    const from = onPage(...root);
    const to = move(...from);
    const carry: Mover = (x, y) =>
      rotate([to[0] + (x - from[0]) * size, to[1] + (y - from[1]) * size], to, tilt(...from));
    const carried = moved(moved(points, onPage), carry);
    const sunk = lift ? 0 : Math.max(0, ...carried.map(([, y]) => y - ground));
    return moved(carried, (x, y) => [x, y - sunk]);
  }
}
