import type { ShakeImpulse } from '../petShakeDizzy/shakeState.ts';

/** Distances and angles of the shake animations. They grow with the shake, and follow its last direction. */
export function shakeSizes({ direction, intensity }: ShakeImpulse): Record<`--shake-${string}`, string> {
  const echoTravel = Math.round(direction * (30 + 22 * intensity));
  const echoTurn = direction * (3.2 + 2.4 * intensity);
  const bubbleTilt = direction * (2.5 + 1.8 * intensity);
  const hop = 7 + 5 * intensity;
  const wobble = direction * (16 + 9 * intensity);
  const lost = direction * (14 + 10 * intensity);
  const sizes = {
    px: {
      'echo-travel': echoTravel,
      'echo-near': echoTravel * -0.62,
      'echo-return': echoTravel * 0.4,
      'hop-1': -hop,
      'hop-2': hop * -0.78,
      'hop-3': hop * -0.58,
      'hop-4': hop * -0.34,
      'lost-travel': lost,
      'lost-half': lost * 0.52,
      'lost-overshoot': lost * -0.14,
      'lost-still': lost * 0.24,
    },
    deg: {
      'echo-turn': echoTurn,
      'echo-opposite': echoTurn * -0.45,
      'echo-body': echoTurn * 0.25,
      'echo-tail': echoTurn * -0.12,
      'echo-back': echoTurn * -0.55,
      'echo-soft': echoTurn * 0.32,
      'echo-settle': echoTurn * 0.25,
      'bubble-tilt': bubbleTilt,
      'bubble-back': bubbleTilt * -0.72,
      'bubble-soft': bubbleTilt * 0.48,
      'bubble-end': bubbleTilt * -0.25,
      'bubble-settle': bubbleTilt * -0.18,
      'bubble-finish': bubbleTilt * 0.08,
      'wobble-angle': wobble,
      'wobble-counter': wobble * -0.72,
      'wobble-mid': wobble * 0.5,
      'wobble-return': wobble * -0.3,
      'wobble-soft': wobble * 0.16,
      'wobble-still': wobble * 0.18,
      'lost-tilt': direction * 3.4,
      'lost-counter-tilt': direction * -2.2,
    },
  };
  return Object.fromEntries(
    Object.entries(sizes).flatMap(([unit, values]) =>
      Object.entries(values).map(([name, value]) => [`--shake-${name}`, `${Number(value.toFixed(2))}${unit}`]),
    ),
  );
}
