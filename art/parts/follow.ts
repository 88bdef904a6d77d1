import type { Point } from '../../src/shared/characterResources/faces.ts';
import type { Character } from '../character.ts';
import type { BodyPose, Pose } from '../pose.ts';
import { stance } from './stance.ts';

/**
 * Loose parts (tuft and hem, shell, fin, buds) hang on the body by springs: they follow late, overshoot and settle.
 * Clips need no keys for that.
 */

const soften = (value: number, limit: number) => limit * Math.tanh(value / limit);

/** Simulates a value on a spring. `pushes` are the accelerations at each step. */
function swing(pushes: number[], { quick, calm }: Character['loose'], seconds: number, rounds: number): number[] {
  let [at, speed] = [0, 0];
  let path: number[] = [];
  for (let round = 0; round < rounds; round++) {
    path = pushes.map((push) => {
      speed += (push - quick * quick * at - 2 * calm * quick * speed) * seconds;
      at += speed * seconds;
      return at;
    });
  }
  return path;
}

type Swinging = Pose & Pick<BodyPose, 'drag' | 'marker'>;

/** Adds the swing to a series of poses, `seconds` apart. */
export function follow<Each extends Swinging>(character: Character, poses: Each[], seconds: number, loop: boolean) {
  const { loose } = character;
  const count = poses.length;
  const near = (i: number) => (loop ? (i + count) % count : Math.max(0, Math.min(count - 1, i)));
  /** How a point of the body accelerates along an axis, which pushes what hangs on it the other way. */
  const tears = (root: Point, axis: 0 | 1) => {
    const path = poses.map((pose) => {
      const { onPage, move } = stance(character, pose);
      return move(...onPage(...root))[axis];
    });
    const bend = (i: number) => path[near(i + 1)]! - 2 * path[i]! + path[near(i - 1)]!;
    return path.map((_, i) => (bend(i) / seconds ** 2) * (axis ? 1 : -1));
  };
  const rounds = loop ? 3 : 1;
  const [right, up] = ([0, 1] as const).map((axis) => swing(tears(loose.top, axis), loose, seconds, rounds));
  const flap = swing(
    tears(loose.side, 1).map((push) => push / 3),
    loose,
    seconds,
    rounds,
  );
  return poses.map((pose, i): Each => {
    const calm = loop ? 1 : Math.min(1, ((count - 1 - i) * seconds) / 0.2); // all at rest when the clip ends
    const [x, y] = pose.drag;
    return {
      ...pose,
      drag: [x + soften(right![i]!, 60) * calm, y + soften(up![i]!, 70) * calm],
      marker: pose.marker + soften(flap[i]!, 34) * calm,
    };
  });
}
