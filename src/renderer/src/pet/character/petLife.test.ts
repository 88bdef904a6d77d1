import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import { type PetSituation, planPetVisual } from './petBehavior.ts';
import { PetLife } from './petLife.ts';

const quiet: PetSituation = { status: 'idle', dragging: false, docked: false, suspended: false };

/** A pet with a log of what it showed, and at which second that began. */
function watchPet() {
  const clock = new ManualClock();
  let motion = { isReduced: false, changed: () => {} };
  let situation = quiet;
  const life = new PetLife({
    time: {
      now: () => clock.now(),
      after: (milliseconds, run) => clock.after(milliseconds, run),
      nextFrame: (run) => clock.after(16, run),
    },
    random: () => 0.5,
    prefersReducedMotion: () => motion.isReduced,
    onReducedMotionChange: (changed) => {
      motion = { ...motion, changed };
      return () => {};
    },
  });
  const seen: [behavior: string, second: number][] = [];
  let shown = 'calm';
  const look = () => {
    const { visualBehavior } = planPetVisual(life.state, situation);
    if (visualBehavior !== shown) seen.push([visualBehavior, clock.now() / 1000]);
    shown = visualBehavior;
  };
  life.onChange(look);
  const end = life.start();
  return {
    clock,
    life,
    end,
    setSituation(changes: Partial<PetSituation>) {
      situation = { ...situation, ...changes };
      life.setSituation(situation);
      look();
    },
    reduceMotion() {
      motion = { ...motion, isReduced: true };
      motion.changed();
    },
    /** Lets time pass, and returns what was logged since the last call. */
    seen(seconds: number) {
      clock.advance(seconds * 1000);
      return seen.splice(0);
    },
  };
}

test('a pet that is left alone stirs, nods and falls asleep, and a tap wakes it', () => {
  const pet = watchPet();
  const seen = pet.seen(320);
  expect(seen.slice(0, 3)).toEqual([
    ['curious-lean', 30],
    ['calm', 32.4],
    ['curious-lean', 48.4],
  ]);
  expect(seen).toContainEqual(['sleepy-nod', 240]);
  expect(seen.at(-1)).toEqual(['sleeping', 300]);
  const asleep = pet.life.state;
  expect(asleep).toMatchObject({ asleep: true, blinking: false });
  pet.clock.advance(60_000);
  expect(pet.life.state).toBe(asleep);
  pet.life.tap();
  expect(pet.seen(2)).toEqual([
    ['waking', 380],
    ['poked', 380.016],
    ['calm', 380.456],
  ]);
  pet.end();
  expect(pet.seen(1000)).toEqual([]);
});

test('a hand that takes the sleeping pet wakes it once', () => {
  const pet = watchPet();
  pet.seen(300);
  pet.life.pointerEnter();
  pet.clock.advance(100);
  pet.setSituation({ dragging: true });
  pet.clock.advance(100);
  pet.setSituation({ dragging: false });
  pet.life.tap();
  expect(pet.seen(1)).toEqual([
    ['waking', 300],
    ['dragging', 300.1],
    ['hovered', 300.2],
    ['poked', 300.216],
    ['hovered', 300.656],
  ]);
});

test('whoever takes notice of the pet keeps it awake', () => {
  const pet = watchPet();
  pet.clock.advance(29_000);
  pet.life.pointerEnter();
  pet.clock.advance(100_000);
  pet.life.pointerLeave();
  expect(pet.seen(31)).toEqual([
    ['hovered', 29],
    ['calm', 129],
    ['curious-lean', 159],
  ]);
  pet.setSituation({ status: 'thinking' });
  expect(pet.seen(100)).toEqual([['thinking', 160]]);
  pet.setSituation({ status: 'idle' });
  expect(pet.seen(29)).toEqual([['calm', 260]]);
  expect(pet.seen(1)).toEqual([['curious-lean', 290]]);
  pet.clock.advance(280_000);
  expect(pet.life.state.asleep).toBe(true);
  pet.setSituation({ docked: true });
  expect(pet.life.state).toMatchObject({ asleep: false, waking: true });
  expect(pet.seen(600).at(-1)![0]).toBe('calm');
});

test('the eyes shut for a moment every few seconds, but not while something else is played', () => {
  const pet = watchPet();
  const blinks: number[] = [];
  pet.life.onChange(() => pet.life.state.blinking && blinks.push(pet.clock.now()));
  pet.clock.advance(10_000);
  expect(blinks).toEqual([4200, 8550]);
  pet.clock.advance(2950);
  expect(pet.life.state.blinking).toBe(true);
  pet.setSituation({ suspended: true });
  expect(pet.life.state.blinking).toBe(false);
  pet.clock.advance(20_000);
  expect(blinks).toHaveLength(3);
});

test('with reduced motion the pet sleeps and wakes, and does not move in between', () => {
  const pet = watchPet();
  pet.clock.advance(30_100);
  expect(pet.life.state.ambient).toBe('curious-lean');
  pet.reduceMotion();
  expect(pet.life.state).toMatchObject({ ambient: 'calm', blinking: false, reducedMotion: true });
  pet.seen(0);
  pet.life.onChange(() => expect(pet.life.state.blinking).toBe(false));
  expect(pet.seen(300)).toEqual([['sleeping', 300]]);
});

test('a second tap pokes the pet anew', () => {
  const pet = watchPet();
  pet.life.tap();
  pet.clock.advance(300);
  pet.life.tap();
  expect(pet.seen(1)).toEqual([
    ['poked', 0.016],
    ['calm', 0.3],
    ['poked', 0.316],
    ['calm', 0.756],
  ]);
});
