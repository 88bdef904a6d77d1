import { useEffect, useState } from 'react';
import { onReducedMotionChange, prefersReducedMotion } from '../../kit/reducedMotion.ts';
import { pageTime } from '../pageTime.ts';
import { petApi } from '../petApi.ts';
import { dockPatrolTiming, type PatrolSurroundings, PatrolTimes } from './patrolTimes.ts';

interface DockPatrolOptions extends Partial<Pick<PatrolSurroundings, 'random' | 'timing'>> {
  docked: boolean;
  eligible: boolean;
  /** How often somebody has turned to the pet. */
  touches: number;
}

/** Each change of what is given makes the pet wait from the beginning. */
export function useDockPatrol({
  docked,
  eligible,
  touches,
  random = Math.random,
  timing = dockPatrolTiming,
}: DockPatrolOptions) {
  const [active, setActive] = useState(false);
  const [patrol] = useState(
    () => new PatrolTimes({ api: petApi, time: pageTime, random, timing, show: (isWalking) => setActive(isWalking) }),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever turns to the pet ends its lap
  useEffect(() => {
    const allow = () => patrol.allow(docked && eligible && !prefersReducedMotion());
    allow();
    const end = onReducedMotionChange(allow);
    return () => {
      end();
      patrol.allow(false);
    };
  }, [patrol, docked, eligible, touches]);
  return active;
}
