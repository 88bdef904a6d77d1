import { clamp } from '../../../../../shared/curves.ts';

/**
 * How the plane is drawn: facing right at 1, left at -1, and turning round in between. The keel stays below, and the
 * nose never points straight up or down.
 */
export interface Attitude {
  facing: number;
  /** Positive points the nose down. */
  pitchDeg: number;
}

export function attitudeOf(headingDeg: number): Attitude {
  const heading = (headingDeg * Math.PI) / 180;
  const pitch = Math.atan2(Math.sin(heading), Math.abs(Math.cos(heading)));
  return { facing: Math.cos(heading) < -1e-6 ? -1 : 1, pitchDeg: (0.6 * pitch * 180) / Math.PI };
}

/** The time that a plane takes to turn round. */
export const turnMs = 160;

/** The attitude between two others, as far as a plane can turn in that time. */
export function turnTowards(from: Attitude, to: Attitude, elapsedMs: number): Attitude {
  const turn = (start: number, end: number, range: number) => {
    const most = (range * elapsedMs) / turnMs;
    return start + clamp(end - start, -most, most);
  };
  return { facing: turn(from.facing, to.facing, 2), pitchDeg: turn(from.pitchDeg, to.pitchDeg, 60) };
}

export function meanOf(attitudes: readonly Attitude[]): Attitude {
  const mean = (part: keyof Attitude) => attitudes.reduce((sum, each) => sum + each[part], 0) / attitudes.length;
  return { facing: mean('facing'), pitchDeg: mean('pitchDeg') };
}
