import { clamp } from '../../../../../shared/curves.ts';

/**
 * How a plane lies in the air, as it is drawn: 1 looks right, -1 left, and between them it turns round. Its keel stays
 * below, and its nose never points straight up or down.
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

/** A plane takes so long to turn round. */
export const turnMs = 160;

/** On the way to another attitude after a time. */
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
