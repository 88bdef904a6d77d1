/** Easing functions for animations. `share` is the elapsed part of the duration, 0 to 1. */

export const clamp = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value));

export const clampShare = (value: number): number => clamp(value, 0, 1);

export const lerp = (from: number, to: number, share: number): number => from + (to - from) * share;

export const easeOutCubic = (share: number): number => 1 - (1 - share) ** 3;

export const easeInOutCubic = (share: number): number => (share < 0.5 ? 4 * share ** 3 : 1 - (-2 * share + 2) ** 3 / 2);

export const smoothstep = (share: number): number => share * share * (3 - 2 * share);
