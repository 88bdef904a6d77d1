import type { Point } from '../../src/shared/characterResources/faces.ts';
import type { BodyPose } from '../pose.ts';
import { bounds, type Mover, moved, rotate, type Shape } from './shapes.ts';

/** The parts that stand on the ground, and the x of the axis that they bend about. */
export interface Stand {
  body: readonly Shape[];
  middle: number;
  ground: number;
  tall: number;
}

/** Holds a value below a limit; it gives way softly over the last pixels. */
const softly = (value: number, limit: number, give: number) =>
  value < limit - give ? value : limit - give * Math.exp(-(value - limit + give) / give);

const between = (value: number, from: number, to: number) => Math.max(0, Math.min(1, (value - from) / (to - from)));

/** Where the points of the resting figure go in a pose: squash and stretch, bend, bow, kick, roll and jump. */
export function motion(pose: BodyPose, { body, middle, ground, tall }: Stand): Mover {
  const { squash, lean, turn, bow, lift, shift, air, size, kick } = pose;
  const bend = (lean * Math.PI) / 180;
  const hub: Point = [middle, ground - tall * 0.42];
  const [left, , right] = bounds(body);
  const half = Math.max(middle - left, right - middle);

  const shaped: Mover = (x, y) => {
    // Only the body is deformed; parts that stick out at its side are moved along.
    const up = (ground - y) / tall;
    const out = x - middle;
    const own = Math.max(-half, Math.min(half, out));
    const wide = own * (1 + squash * (0.85 - 0.35 * up) + bow * 0.2 * up) + (out - own);
    const hanging = air * 74 * (own / half) ** 2 * Math.max(0, 1 - up) ** 2;
    const high = up * tall * (1 - squash * 0.8 - bow * (0.05 + 0.05 * up)) + hanging;
    // The lower half swings out to one side, and its leading edge comes off the ground.
    const low = Math.max(0, 1 - up) ** 2;
    const leading = between((out / half) * Math.sign(kick), -0.2, 1);
    const [across, above] = [wide + kick * tall * 0.3 * low, high + Math.abs(kick) * tall * 0.24 * low * leading];
    if (!bend) return rotate([middle + across, ground - above], hub, turn);
    // The axis becomes an arc.
    const angle = (bend * above) / tall;
    const reach = tall / bend;
    const bent: Point = [
      middle + reach * (1 - Math.cos(angle)) + across * Math.cos(angle),
      ground - reach * Math.sin(angle) + across * Math.sin(angle),
    ];
    return rotate(bent, hub, turn);
  };

  // A body that leans or rolls comes down on the ground again, sinks a little and lies flat on it.
  const tipped = Math.min(1, (Math.abs(lean) + Math.abs(turn)) / 6);
  const standing = 1 - Math.min(1, lift / 40);
  const lowest = tipped && bounds(body.map((each) => moved(each, shaped)))[3];
  const drop = tipped && ground - lowest + 16 * tipped * standing;

  return (x, y) => {
    const [px, py] = shaped(x, y);
    const down = ground + (py + drop - ground) * size;
    const rests = tipped ? softly(down, ground + 6 * tipped, 28 * tipped + 0.01) : down;
    return [middle + (px - middle) * size + shift, down + (rests - down) * standing - lift];
  };
}
