import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import { knownCharacterIds } from '../../../../shared/values.ts';
import { movesFor, playMoves } from './moves.ts';
import type { VisualBehavior } from './petBehavior.ts';

/** Plays the pet's moves for some seconds. Counts the frames that were drawn, and the styles left at the end. */
function watch(characterId: (typeof knownCharacterIds)[number], behavior: VisualBehavior, seconds: number) {
  const clock = new ManualClock();
  const pictures = new Set<number>();
  const styles = new Map<string, string>();
  const view = {
    querySelector: (part: string) => ({
      style: {
        setProperty: (property: string, value: string) => {
          pictures.add(clock.now());
          styles.set(part + property, value);
        },
        removeProperty: (property: string) => styles.delete(part + property),
      },
    }),
  };
  const moves = movesFor({ characterId, behavior, isHeld: false, isOnPatrol: false });
  const time = {
    now: () => clock.now(),
    after: (milliseconds: number, run: () => void) => clock.after(milliseconds, run),
    nextFrame: (run: () => void) => clock.after(16, run),
  };
  const end = playMoves(view as unknown as HTMLElement, moves, time);
  clock.advance(seconds * 1000);
  end();
  return { pictures: pictures.size, left: styles.size };
}

test('a pet that nobody touches is hardly ever drawn, and a sleeping one still less', () => {
  for (const id of knownCharacterIds) {
    const awake = watch(id, 'calm', 60);
    const asleep = watch(id, 'sleeping', 60);
    expect(awake.pictures).toBeGreaterThan(50);
    expect(awake.pictures).toBeLessThan(160);
    expect(asleep.pictures).toBeGreaterThan(30);
    expect(asleep.pictures).toBeLessThan(50);
    expect(awake.left + asleep.left).toBe(0);
  }
});

test('a pointer that lies on the pet excites it for a while only', () => {
  const picturesIn = (seconds: number) => watch('mossbell', 'hovered', seconds).pictures;
  expect(picturesIn(10)).toBeGreaterThan(80);
  expect(picturesIn(70) - picturesIn(10)).toBeLessThan(160);
});
