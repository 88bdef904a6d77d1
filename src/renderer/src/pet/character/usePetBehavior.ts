import { useEffect } from 'react';
import { useLive } from '../../kit/live.ts';
import { onReducedMotionChange, prefersReducedMotion } from '../../kit/reducedMotion.ts';
import { pageTime } from '../pageTime.ts';
import { type PetSituation, planPetVisual } from './petBehavior.ts';
import { PetLife } from './petLife.ts';

type PetBehaviorOptions = Pick<PetSituation, 'status' | 'dragging'> & Partial<PetSituation> & { random?: () => number };

export function usePetBehavior({
  status,
  dragging,
  docked = false,
  suspended = false,
  random = Math.random,
}: PetBehaviorOptions) {
  const life = useLive(() => new PetLife({ time: pageTime, random, prefersReducedMotion, onReducedMotionChange }));
  useEffect(
    () => life.setSituation({ status, dragging, docked, suspended }),
    [life, status, dragging, docked, suspended],
  );
  const { state, tap, pointerEnter, pointerLeave } = life;
  return {
    state,
    plan: planPetVisual(state, { status, dragging, docked, suspended }),
    tap,
    pointerEnter,
    pointerLeave,
  };
}
