import { useEffect, useState } from 'react';
import { onReducedMotionChange, prefersReducedMotion } from '../../kit/reducedMotion.ts';
import { pageTime } from '../pageTime.ts';
import { petApi } from '../petApi.ts';
import { dockPatrolTiming, PatrolTimes, type PatrolTimesGiven } from './patrolTimes.ts';

interface DockPatrolOptions extends Partial<Pick<PatrolTimesGiven, 'random' | 'timing'>> {
  docked: boolean;
  eligible: boolean;
  /** Rises when somebody touches the pet or points at it. */
  touches: number;
}

/** True while the pet walks along its edge. Each change of the options restarts the wait for the next walk. */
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
  // biome-ignore lint/correctness/useExhaustiveDependencies: a touch ends the lap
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
