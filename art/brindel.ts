/*
 * Builds one figure as strings of picture markup: the outlines are fixed numbers worked out once
 * on load, and the drawing functions bend them by the pose that the pen carries. Each view joins
 * its parts from back to front, so the order of the strings decides what covers what. The shell
 * and the rim pulled over the face read the same shell values of the pose, which keeps them moving
 * together, while the buds follow the marker alone.
 */
import { characterFaces, type Point } from '../src/shared/characterResources/faces.ts';
import { type Character, fromTheFront } from './character.ts';
import { type Mover, moved, rotate, type Shape, shape } from './parts/shapes.ts';
import type { Pen, Tones } from './pen.ts';

/** 莓果果, "Brindel": a sleepy, warm face that looks out from under a berry, with two buds at its side. */
const face = characterFaces.brindel;
const { ink } = face.colours;
const skin: Tones = [face.colours.skin, '#f8c9a8'];
const berry: Tones = ['#a698bf', '#786999'];
const crownTones: Tones = [berry[1], '#483663'];
const shine = '#cfc5e1';
const pink: Tones = ['#ff6283', '#d23a66'];

/**
 * The lowest y a slipping shell may reach; the hem of the head ends at about the same height.
 */
const ground = 836;
const head = shape(`
  376 464  520 484  634 560  690 676  676 774  604 826  500 836  384 837  268 836  166 826  96 774  81 676  120 558  228 482`);
const shell = shape(`
  500 194  650 218  768 304  834 436  838 570  798 696  722 792  616 830  480 800  270 690  170 560  166 426  226 300  344 218`);
const gloss = shape('216 384 246 312 296 258 346 232 370 242 364 268 318 300 280 348 256 402 232 412');

/** From the side, facing right: the face looks out of the berry. */
const sideHead = shape(
  '430 520 560 462 690 452 806 484 892 566 930 676 908 782 826 830 690 834 480 834 380 760 370 620',
);
const sideShell = shape(`
  400 190  534 206  640 270  700 372  690 474! 612 514  552 590  524 690  512 790  462 828  370 832  250 814  168 752  116 656  106 530  134 396  202 282  294 212`);
const sideGloss = shape('196 420 226 344 280 286 334 256 358 266 352 292 304 326 262 374 236 430 212 440');
/**
 * Mirrored about x = 405, close to the middle of the side shell, so 196 becomes 614. It serves the
 * mirrored side view.
 */
const sideGlossMirrored = moved(sideGloss, (x, y) => [810 - x, y]);

interface BudShape {
  outline: Shape;
  gloss: Shape;
}
interface Bud extends BudShape {
  root: Point;
  depth: Point;
}
/** The large one and the small one. */
type Buds = readonly [Bud, Bud];

/**
 * Buds are given in units: the first number runs across, about -0.5 to 0.5, the second from the
 * root at 0 to the tip at 1. Points below 0 lie behind the root.
 */
const sideOn: BudShape = {
  outline: shape('-0.36 -0.3 -0.4 0.04 -0.5 0.4 -0.42 0.78 -0.1 1 0.26 0.92 0.5 0.56 0.45 0.22 0.38 0 0.36 -0.3'),
  gloss: shape('-0.28 0.6 -0.22 0.78 -0.04 0.86 0 0.8 -0.1 0.7 -0.18 0.56'),
};
const endOn: BudShape = {
  outline: shape('-0.3 -0.06 -0.5 0.36 -0.42 0.78 -0.1 1 0.26 0.92 0.5 0.54 0.42 0.1 0.08 -0.14'),
  gloss: shape('0.06 0.16 0.12 0.3 0.24 0.34 0.34 0.26 0.3 0.12 0.18 0.08'),
};

/** A blunt bud that grows from its root at an angle; 0 is up. */
function bud(root: Point, angle: number, length: number, width: number, seen = sideOn): Bud {
  // Stretching comes before turning, so length and width stay along the bud's own axes. For the
  // large front bud the point 0, 1 first lands at 808, 528, which is 136 above the root, and the
  // turn by 82 then lays it almost flat.
  const put = (points: Shape) =>
    moved(points, (u, v) => rotate([root[0] + u * width, root[1] - v * length], root, angle));
  // The depth grows with the width: 146 gives about 24 and 28, 100 gives 16.5 and 19.5.
  return { root, outline: put(seen.outline), gloss: put(seen.gloss), depth: [width * 0.165, width * 0.195] };
}
/**
 * The large bud has to come first, because the tool and the loose side point both take their place
 * from the first root.
 */
const buds: Buds = [bud([808, 664], 82, 136, 146), bud([740, 780], 100, 104, 100)];
/** Facing right they look out behind the berry, facing left they lie on it. */
const farBuds: Buds = [bud([166, 672], -82, 104, 140), bud([206, 770], -98, 86, 100)];
const nearBuds: Buds = [bud([330, 654], -98, 124, 136, endOn), bud([424, 752], -112, 92, 94, endOn)];

/** The five-pointed crown that every berry keeps from its flower; `flat` is its height as a share of its width. */
const crown = (x: number, y: number, far: number, flat: number): Shape =>
  Array.from({ length: 10 }, (_, i) => {
    // Ten points, 36 degrees apart, start at the top; the odd ones reach 0.62 as far and form the
    // notches. The height is flattened before the turn by 32 degrees, so the squashed axis tilts
    // along with the crown.
    const angle = ((i * 36 - 90) * Math.PI) / 180;
    const reach = i % 2 ? far * 0.62 : far;
    return rotate([x + reach * Math.cos(angle), y + reach * flat * Math.sin(angle)], [x, y], 32);
  });

/**
 * The tool comes first in the result, so the buds cover it where they meet.
 */
function drawBuds(pen: Pen, both = buds): string {
  const { marker } = pen.pose;
  const [{ root: grip }] = both;
  // The tool's place turns about the first root by the same angle as the bud, so the two swing
  // together. With the usual buds and marker 0 it is at 892, 640 with an angle of 14; marker 12
  // leaves an angle of 2.
  const held = pen.tool([640, 600], rotate([grip[0] + 84, grip[1] - 24], grip, -marker), 14 - marker, grip);
  const drawn = both.map(({ root, outline, gloss: light, depth }) => {
    // Each bud turns about its own root, which therefore stays where it is on the body.
    const put = (points: Shape) => moved(points, (x, y) => rotate([x, y], root, -marker));
    return pen.part(put(outline), pink, { depth, root, inside: pen.flat(put(light), '#ffb0bd', root) });
  });
  return held + drawn.join('');
}

/**
 * Outline, mark and light are given for a shell at rest and slip with it; the shadow is drawn
 * where it is given.
 */
interface ShellLook {
  outline?: Shape;
  /** Where the crown shows, how wide and how flat. */
  mark: [x: number, y: number, far: number, flat: number];
  light: Shape;
  shadow?: Shape;
}

function drawShell(pen: Pen, { outline = shell, mark: [x, y, far, flat], light, shadow }: ShellLook): string {
  const { drag, shell: slipped } = pen.pose;
  const [right, down, degrees] = slipped;
  // A sideways drag shifts the shell by 0.6 of its amount and turns it by a tenth in degrees. A
  // positive vertical drag raises it without a limit here, a negative one lowers it by 10 at most.
  // With drag 20, -30 and no slip of its own, 500, 560 goes to 512, 570. Points that would sink
  // below the ground are flattened onto it.
  const slip: Mover = (px, py) => {
    const turned = rotate([px, py], [500, 560], degrees + drag[0] * 0.1);
    return [turned[0] + right + drag[0] * 0.6, Math.min(ground, turned[1] + down - Math.max(-10, drag[1]))];
  };
  // The markings take the same slip as the outline, or they would slide across the berry. The
  // shadow skips this, since it belongs to the head, which does not slip.
  const put = (points: Shape, colour: string) => pen.flat(moved(points, slip), colour);
  return pen.part(moved(outline, slip), berry, {
    depth: [46, 40],
    inside:
      (shadow ? pen.flat(shadow, berry[1]) : '') +
      put(crown(x, y, far, flat), crownTones[0]) +
      put(crown(x + 3, y + 3, far * 0.56, flat), crownTones[1]) +
      put(light, shine),
  });
}

/** The rim of the shell can be pulled down over the face; it tilts with the shell. */
function drawHead(pen: Pen): string {
  const bare = pen.part(head, skin, { depth: [34, 30], inside: pen.faceInBody() }) + pen.features();
  const { hood, shell: slipped } = pen.pose;
  if (hood <= 0) return bare;
  // Hood 0.36 with a shell turn of -6 lowers the rim by about 119 and tilts it by about -3.5
  // degrees. Scaling the tilt by the hood lets it grow from nothing as the rim comes down.
  const pull = (points: Shape, by: number, down = 0) =>
    moved(points, (x, y) => rotate([x, y + hood * by + down], [384, 640], slipped[2] * hood * 1.6));
  const rim = shape('40 680 118 552 224 484 376 464 520 484 638 560 724 690');
  // The two added corners close the shape far above the face: even at hood 1 they are near y = 130
  // before the tilt, while the head begins at 464.
  const cover = (down: number) => pull([[40, -200, true], ...rim, [724, -200, true]], 330, down);
  const light = shape('150 560 196 512 262 490 270 506 212 536 172 580');
  // The darker skin reaches 26 further down and shows as a shadow below the rim. The rim's line
  // thickens with the hood, 8 at 0.05, and stays at 20 from 0.125 on.
  const drawn =
    pen.flat(cover(26), skin[1]) +
    pen.flat(cover(0), berry[0]) +
    pen.flat(pull(light, 60, -46), shine) +
    pen.line(pull(rim, 330), ink, Math.min(20, hood * 160));
  // The cover is wider than the head and is cut to its shape; the outline is drawn again because
  // the cover lies over it.
  return bare + pen.within(head, drawn) + pen.outline(head);
}

export const brindel: Character = {
  id: 'brindel',
  rim: '#e4dbf0',
  accent: pink[0],
  outline: [head, shell, ...buds.map(({ outline }) => outline)],
  loose: { top: [500, 300], side: buds[0].root, quick: 20, calm: 0.3 },
  views: {
    front: {
      body: [head, shell],
      middle: 450,
      face: fromTheFront(face),
      // The shadow is the head moved 34 right and 6 up, so the head drawn last leaves just a strip
      // of it showing.
      draw: (pen) =>
        drawBuds(pen) +
        drawShell(pen, { mark: [660, 356, 100, 0.8], light: gloss, shadow: moved(head, (x, y) => [x + 34, y - 6]) }) +
        drawHead(pen),
    },
    side: {
      body: [sideHead, sideShell],
      middle: 500,
      face: {
        eyes: [{ at: [756, 636], narrow: 0.88, side: -1 }],
        mouth: { at: [862, 692], atEdge: true },
        cheeks: [[690, 736]],
      },
      draw(pen) {
        const figure =
          pen.part(sideHead, skin, { depth: [26, 30], inside: pen.faceInBody() }) +
          pen.features() +
          drawShell(pen, {
            outline: sideShell,
            mark: [352, 452, 104, 0.9],
            light: pen.mirrored ? sideGlossMirrored : sideGloss,
          });
        // Mirrored, the buds go on top of the finished figure; otherwise they go beneath it and
        // the berry hides their roots.
        return pen.mirrored ? figure + drawBuds(pen, nearBuds) : drawBuds(pen, farBuds) + figure;
      },
    },
    back: {
      body: [head, shell],
      middle: 450,
      // From behind the order turns round and the shell covers the head and the roots of the buds.
      // The gloss is mirrored about x = 493, so 216 becomes 770.
      draw: (pen) =>
        drawHead(pen) +
        drawBuds(pen) +
        drawShell(pen, { mark: [500, 410, 140, 0.94], light: moved(gloss, (x, y) => [986 - x, y]) }),
    },
  },
};
