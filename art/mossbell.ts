import { characterFaces, type Point } from '../src/shared/characterResources/faces.ts';
import { type Character, fromTheFront } from './character.ts';
import { type Mover, moved, rotate, type Shape, shape } from './parts/shapes.ts';
import type { Pen, Tones } from './pen.ts';

/** 绒绒团, "Little Tuftling": a bell of moss-green fluff with one coral fin, one tuft and one tooth. */
const face = characterFaces.mossbell;
const { ink, skin } = face.colours;
const shade = '#58c39a';
const shine = '#dcfbcf';
const fur: Tones = [skin, shade];
const coral: Tones = ['#ff8468', '#e2554f'];

const middle = 606;
const foot = 836;
const body = shape(`
  426 306  484 264  532 212  612 184  716 206! 672 226  658 264! 722 246  796 290! 764 292  744 308!
  824 352  888 428  928 526  984 646! 952 648  922 628! 936 690  968 754! 932 750  902 726! 900 770  912 822! 880 818  852 798!
  780 829  690 836  520 836  420 829
  328 798! 300 816  264 820! 274 770  272 722! 244 734  206 730! 228 640  232 530  268 422  338 346`);
/** Its lit side. The edge is combed down to the right. */
const combed = shape(`
  768 320  840 404  884 504  930 616! 904 614  896 598! 900 664  916 736! 882 736  856 718!
  846 756  820 796! 784 772  760 734! 726 778  672 812! 640 786  616 750! 550 776  470 784  380 764  290 716  180 660  100 640!`);
const lit = [...shape('100 100! 690 100! 706 216 668 236 664 262 720 270'), ...combed];
const gloss = shape('302 478 314 424 354 366 414 326 438 330 436 348 388 382 348 430 334 480 318 496');
/** In a mirrored view the light still comes from the left, but the tuft bends the other way. */
const litMirrored = moved([...shape('100 100! 720 100!'), ...combed], (x, y) => [2 * middle - 44 - x, y]);
/** From behind, the fur falls away from the tuft on both sides. */
const partings = [
  '590 330! 548 388 524 462! 524 386',
  '664 326! 676 400 664 480! 644 400',
  '736 346! 784 392 808 464! 752 410',
].map(shape);

/** From the side: the tuft and the locks trail behind, the face is round in front. */
const sideMiddle = 520;
const sideBody = shape(`
  690 300  640 254  590 208  510 184  408 202! 452 226  462 264! 398 244  322 286! 358 292  376 312!
  306 362  250 436  216 530  150 640! 186 646  214 630! 200 692  166 752! 204 750  234 730! 238 774  224 822! 258 818  288 798!
  360 829  450 836  600 836  700 829
  784 802! 812 820  846 820! 838 780  842 744! 864 746  888 734! 882 690  892 610  876 516  832 422  764 350`);
const sideLit = shape(`
  60 100! 660 100! 716 264  784 350  846 440  870 540  868 624! 850 664  848 718! 814 728  800 764! 762 752  742 730!
  712 774  660 810! 626 786  604 750! 540 776  460 784  382 766  310 722  200 660  60 640!`);
const sideLitMirrored = moved(sideLit, (x, y) => [2 * sideMiddle - x, y]);
const sideGloss = moved(gloss, (x, y) => [x - 16, y + 4]);
const sideGlossMirrored = moved(gloss, (x, y) => [1116 - x, y + 8]);

// The fin is a fan on a narrow neck, so that it can turn about its root. Its points are given by their angle
// above the horizontal and their distance from the root.
const root: Point = [258, 532];
const ray = (degrees: number, far: number, corner = false) =>
  [...rotate([root[0] - far, root[1]], root, degrees), corner] as const;
const lobe = (at: number, half: number, far: number) =>
  [0.84, 0.44, 0, -0.44, -0.84].map((part) => ray(at + part * half, far * (1 - 0.22 * part * part)));
const lobes = [
  ...lobe(60, 22, 222),
  ray(38, 168, true),
  ...lobe(18, 20, 226),
  ray(-2, 164, true),
  ...lobe(-20, 18, 200),
];
const fin: Shape = [[340, 470], ray(104, 84), ...lobes, ray(-52, 104), ray(-84, 60), [340, 590]];
/** The fin on the near side of the body, where its root is visible. */
const nearFin: Shape = [ray(150, 34), ray(96, 70), ...lobes, ray(-62, 84), ray(-140, 36)];
const finLit: Shape = [
  ray(-150, 60, true),
  ray(-52, 74),
  ray(-38, 120),
  ray(-27, 168),
  ray(-8, 240, true),
  ray(20, 270, true),
  ray(70, 270, true),
  ray(130, 150, true),
];
const ribs: Shape[] = [
  [ray(38, 160), ray(36, 116), ray(31, 76)],
  [ray(-2, 156), ray(1, 116), ray(5, 76)],
];

/** Moves the fin to its place in another view. */
const carried =
  (place: Point, degrees: number, size: number): Mover =>
  (x, y) =>
    rotate([place[0] + (x - root[0]) * size, place[1] + (y - root[1]) * size], place, degrees);

function drawFin(pen: Pen, outline = fin, to: Mover = (x, y) => [x, y]): string {
  const { marker, reach } = pen.pose;
  const at = to(...root);
  const put = (points: Shape) =>
    moved(points, (x, y) =>
      to(...rotate([root[0] + (x - root[0]) * reach, root[1] + (y - root[1]) * reach], root, marker)),
    );
  const shadow =
    outline === fin
      ? pen.flat(
          moved(body, (x, y) => [x - 26, y]),
          coral[1],
        )
      : '';
  const [grip] = put([ray(34, 180)]);
  return (
    pen.tool([430, 620], [grip![0], grip![1]], marker - 16, at) +
    pen.part(put(outline), coral, {
      lit: put(finLit),
      root: at,
      inside: shadow + ribs.map((rib) => pen.line(put(rib), ink, 14, at)).join(''),
    })
  );
}

/** The tuft sways, and the hem flares as the body falls. */
function drawBody(pen: Pen, outline: Shape, axis: number, light: Shape, inside = ''): string {
  const { tuft, drag } = pen.pose;
  const loose: Mover = (x, y) => {
    const top = Math.max(0, 300 - y) / 110;
    const out = (x - axis) / 340;
    const hem = Math.max(0, Math.min(1, (y - 560) / 160)) * Math.max(0, Math.min(1, Math.abs(out) * 4 - 3));
    return [
      x + (tuft + drag[0]) * top + (drag[0] * 0.3 + drag[1] * 0.4 * Math.sign(out)) * hem,
      Math.min(foot, y - drag[1] * (top * 0.7 + hem * 0.6)),
    ];
  };
  return pen.part(moved(outline, loose), fur, { lit: light, inside: inside + pen.faceInBody() });
}

export const mossbell: Character = {
  id: 'mossbell',
  rim: '#d8f0de',
  accent: coral[0],
  outline: [body, fin],
  loose: { top: [606, 260], side: root, quick: 26, calm: 0.26 },
  views: {
    front: {
      body: [body],
      middle,
      face: fromTheFront(face),
      draw: (pen) => drawFin(pen) + drawBody(pen, body, middle, lit, pen.flat(gloss, shine)) + pen.features(),
    },
    side: {
      body: [sideBody],
      middle: sideMiddle,
      face: {
        eyes: [{ at: [680, 576], narrow: 0.92, side: -1 }],
        mouth: { at: [796, 664], atEdge: true },
        cheeks: [[622, 700]],
      },
      // Facing right, the fin is on the near side; facing left, only its tips look out behind the back.
      draw(pen) {
        const [light, gleam] = pen.mirrored ? [sideLitMirrored, sideGlossMirrored] : [sideLit, sideGloss];
        const figure = drawBody(pen, sideBody, sideMiddle, light, pen.flat(gleam, shine)) + pen.features();
        return pen.mirrored
          ? drawFin(pen, nearFin, carried([276, 560], 8, 1)) + figure
          : figure + drawFin(pen, nearFin, carried([440, 668], -34, 0.86));
      },
    },
    back: {
      body: [body],
      middle,
      draw: (pen) =>
        drawFin(pen) +
        drawBody(pen, body, middle, litMirrored, partings.map((parting) => pen.flat(parting, shade)).join('')),
    },
  },
};
