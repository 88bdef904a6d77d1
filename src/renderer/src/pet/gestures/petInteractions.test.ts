/*
 * Tests PetInteractions through Desk, which plays the hand, the clock and the main process at
 * once. A press, move or release goes straight to the pet, the pet's requests are recorded in
 * calls, and main's answers resolve only when a test lets time pass with wait. Main's changes of
 * the lift also reach the pet directly, through showToss, so they can arrive before the answer to
 * the request that caused them. The last test feeds random sequences of events into the same Desk
 * and checks that the pet comes to rest.
 */
import fc from 'fast-check';
import type { ReactElement } from 'react';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import { defaultInteractionPackRegistry, type LongPressModeId } from '../../../../shared/interactionPacks.ts';
import { idleTossVisual, type LiftMode, type LiftStartResult } from '../../../../shared/petWindow.ts';
import type { BubbleDriftVisual } from '../petLongPressModes/bubbleDrift/bubbleDriftModel.ts';
import { longPressModes } from '../petLongPressModes/longPressModes.ts';
import type { SceneProps } from '../petLongPressModes/sceneMode.ts';
import { PetInteractions, type PetInteractionsGiven } from './petInteractions.ts';

const stage = { displayId: 1, width: 1920, height: 1080, homeAnchor: { x: 0.5, y: 0.5 } };
/**
 * Keeps the registry's own order and its other packs, whatever the order of the ids.
 */
const packsWith = (...ids: LongPressModeId[]) => ({
  ...defaultInteractionPackRegistry,
  longPressModes: defaultInteractionPackRegistry.longPressModes.filter(({ id }) => ids.includes(id)),
});

/** The pet with a pointer, and a stand-in for the main process, which answers after a delay. */
class Desk {
  readonly clock = new ManualClock(1000);
  readonly calls: string[] = [];
  /**
   * Where main thinks the pet is: null at home, a mode while lifted, and flight after a toss is
   * thrown.
   */
  lifted: LiftMode | 'flight' | null = null;
  canLift = true;
  canPromote = true;
  /**
   * Asked anew for every answer, so a test can let a later answer overtake an earlier one.
   */
  delay = () => 5;
  pointer = { x: 500, y: 400 };
  isDown = false;
  readonly pet = new PetInteractions({
    api: this.#main(),
    time: {
      now: () => this.clock.now(),
      after: (milliseconds, run) => this.clock.after(milliseconds, run),
      // A frame lasts 16 ms, the same step that wait uses.
      nextFrame: (run) => this.clock.after(16, run),
    },
    random: Math.random,
    prefersReducedMotion: () => false,
    defaultPetStage: () => ({ ...stage, displayId: -1 }),
    modes: longPressModes,
  });

  /**
   * Without modes the pet keeps the settings it was made with until a test configures it.
   */
  constructor(...modes: LongPressModeId[]) {
    if (modes.length > 0) this.configure({ interactionPacks: packsWith(...modes) });
  }

  /**
   * Every call starts from the defaults again, so an option set by an earlier call is lost unless
   * it is repeated.
   */
  configure(options: object) {
    this.pet.configure({
      liftEnabled: true,
      shakeEnabled: true,
      interactionPacks: defaultInteractionPackRegistry,
      ...options,
    });
  }

  #push(phase: 'idle' | 'lifted' | 'outbound') {
    this.pet.showToss({ ...idleTossVisual, phase });
  }

  /**
   * Does nothing for a pet that is already home, so idle is not pushed twice.
   */
  goHome() {
    if (!this.lifted) return;
    this.lifted = null;
    this.#push('idle');
  }

  #main(): PetInteractionsGiven['api'] {
    // The call is recorded and acted on at once, and only the result waits. Main's state has
    // therefore already changed while the pet is still without an answer.
    const answer = <Answer>(call: string, act: () => Answer) => {
      this.calls.push(call);
      const result = act();
      return new Promise<Answer>((resolve) => this.clock.after(this.delay(), () => resolve(result)));
    };
    const windowState = { layout: 'compact', edge: 'free', patrolling: false } as const;
    return {
      // The pointer starts at 500,400, so it holds the window 160 px right of and 88 px below this
      // corner.
      beginPetWindowDrag: () => answer('drag', () => ({ position: [340, 312], state: windowState })),
      moveWindow: (x, y) => this.calls.push(`move ${x},${y}`),
      endPetWindowDrag: () => answer('drop', () => windowState),
      beginPetTossLift: ({ mode }) =>
        answer<LiftStartResult>(`lift ${mode}`, () => {
          // A pet that is still lifted or in flight is refused too, not only when canLift is
          // false.
          if (this.lifted || !this.canLift) return { started: false, position: [340, 312], stage: null };
          this.lifted = mode;
          this.#push('lifted');
          // Toss keeps the small window where it is. The other modes get the stage, whose corner
          // at 0,24 must agree with the pageCorner in sample.
          return {
            started: true,
            position: mode === 'toss' ? [340, 312] : [0, 24],
            stage: mode === 'toss' ? null : stage,
          };
        }),
      movePetTossLift: ({ windowPosition: [x, y] }) => this.calls.push(`carry ${x},${y}`),
      releasePetTossLift: () =>
        answer('throw', () => {
          // Only a pet held for a toss can fly. Any other release is answered with a gentle drop
          // and leaves lifted as it was.
          if (this.lifted !== 'toss') return { kind: 'gentle-drop', reason: 'unavailable' } as const;
          this.lifted = 'flight';
          this.#push('outbound');
          // The pet may have been taken home before the flight is over, so the timer acts only if
          // it is still in flight.
          this.clock.after(3000, () => this.lifted === 'flight' && this.goHome());
          return { kind: 'toss', durationMs: 3000 } as const;
        }),
      cancelPetTossLift: () => answer('home', () => this.goHome()),
      promotePetFullscreenStage: () => answer('promote', () => this.canPromote && this.lifted !== null),
    };
  }

  /** Advances the clock frame by frame, and lets promises resolve in between. */
  async wait(milliseconds: number) {
    // The last step is shorter, so the time is exact: 50 ms pass as 16, 16, 16 and 2. Zero or less
    // passes no time at all.
    for (let left = milliseconds; left > 0; left -= 16) {
      this.clock.advance(Math.min(16, left));
      // An answer goes through several promises before the pet has dealt with it, and each turn of
      // the loop lets one more step of such a chain run.
      for (let turn = 0; turn < 8; turn++) await Promise.resolve();
    }
  }

  get sample() {
    const isStage = this.lifted !== null && this.lifted !== 'toss';
    return { pointerId: 1, point: this.pointer, pageCorner: isStage ? { x: 0, y: 24 } : { x: 340, y: 312 } };
  }

  press(button = 0) {
    this.isDown = true;
    return this.pet.press(button, this.sample, this.pointer);
  }

  /**
   * The time passes before the pointer moves, so milliseconds is the gap since the previous event.
   * The button is reported as the primary one, which is why tests that press the middle button
   * call pet.move with 4 themselves.
   */
  async move(x: number, y: number, milliseconds = 16) {
    await this.wait(milliseconds);
    this.pointer = { x, y };
    this.pet.move(this.sample, this.isDown ? 1 : 0);
  }

  release() {
    this.isDown = false;
    this.pet.release(1);
  }

  async tap() {
    this.press();
    await this.wait(100);
    this.release();
  }
}

/**
 * Compared with toMatchObject, so fields that are not listed here, such as shake and tossVisual,
 * are not checked by it.
 */
const atRest = {
  gesturePhase: 'idle',
  dragging: false,
  longPressMode: 'idle',
  scene: null,
  liftAngleDeg: 0,
  dragLean: 0,
};

test('a held pet is lifted once, whatever is left over when fractions of milliseconds are added up', async () => {
  const desk = new Desk('burrow');
  // The clock now stands at 1096.06. Adding 3000 and subtracting the start again loses a fraction
  // to rounding, so a timer can be due while the measured hold is still just under 3000 ms. The
  // next line proves that this number has that effect.
  desk.clock.advance(96.06);
  expect(desk.clock.now() + 3000 - desk.clock.now()).toBeLessThan(3000);
  desk.press();
  await desk.wait(3100);
  for (const x of [510, 530, 560]) await desk.move(x, 400);
  expect(desk.calls).toEqual(['lift burrow']);
  desk.release();
  await desk.wait(10_000);
  expect(desk.lifted).toBeNull();
});

test('a flick or a long way drags the pet, a trembling hand does not', async () => {
  // With lifting on, 10 px are a flick within 20 ms but not within 100 ms, and 28 px drag even
  // over a whole second. With lifting off the speed makes no difference here: 8 px in a second
  // drag, while 7 px in 1 ms do not.
  const ways: [liftEnabled: boolean, pixels: number, milliseconds: number, phase: string][] = [
    [true, 10, 20, 'normal-drag'],
    [true, 10, 100, 'pressing'],
    [true, 28, 1000, 'normal-drag'],
    [false, 8, 1000, 'normal-drag'],
    [false, 7, 1, 'pressing'],
  ];
  for (const [liftEnabled, pixels, milliseconds, phase] of ways) {
    const desk = new Desk();
    desk.configure({ liftEnabled });
    desk.press();
    await desk.move(500 + pixels, 400, milliseconds);
    expect(desk.pet.state.gesturePhase, `${pixels} px`).toBe(phase);
    desk.release();
    expect(desk.pet.didMove()).toBe(phase === 'normal-drag');
  }
});

test('the window follows the pointer from the moment main says where it is', async () => {
  const desk = new Desk();
  desk.press();
  await desk.move(540, 400);
  await desk.move(560, 420, 1);
  await desk.move(580, 390);
  desk.release();
  // The first move asks for the drag, and the answer takes 5 ms. The second comes 1 ms later and
  // has to wait for it: 340 + 560 - 500 = 400 and 312 + 420 - 400 = 332. The third goes out
  // directly as 420,302.
  expect(desk.calls).toEqual(['drag', 'move 400,332', 'move 420,302', 'drop']);

  desk.calls.length = 0;
  desk.press();
  await desk.move(620, 390);
  desk.release();
  await desk.wait(50);
  // The release comes in the same turn as the request to drag, so the position arrives after the
  // drop and must not move the window any more.
  expect(desk.calls, 'an answer that comes too late').toEqual(['drag', 'drop']);
});

test('how long the hand must rest before it lifts the pet', async () => {
  // Only a press soon after a tap and close to it shortens the hold to 500 ms. One that is 25 px
  // away or 451 ms later takes the full 3000 ms again, and the middle button needs no hold.
  const holds: [what: string, button: number, milliseconds: number, before: (desk: Desk) => Promise<void>][] = [
    ['a press', 0, 3000, async () => {}],
    ['a press after a tap', 0, 500, (desk) => desk.tap()],
    ['a press beside the tap', 0, 3000, (desk) => desk.tap().then(() => desk.move(525, 400))],
    ['a late press', 0, 3000, (desk) => desk.tap().then(() => desk.wait(451))],
    ['the middle button', 1, 0, async () => {}],
  ];
  for (const [what, button, milliseconds, before] of holds) {
    const desk = new Desk('wind-up');
    await before(desk);
    expect(desk.press(button), what).toBe(milliseconds < 3000);
    // For the middle button this is -1, which passes no time, so the check below sees the state
    // right after the press.
    await desk.wait(milliseconds - 1);
    expect(desk.pet.state.longPressMode, what).toBe('idle');
    await desk.wait(1);
    // Main would answer only after 5 ms, so after this single millisecond the mode is shown
    // without waiting for it.
    expect(desk.pet.state, what).toMatchObject({ longPressMode: 'wind-up', gesturePhase: 'lifted' });
  }
});

// Nothing is awaited in this test, so the lift has to be asked for and shown before any promise
// can resolve.
test('a move that comes before a late timer lifts the pet just the same', () => {
  const desk = new Desk('burrow');
  desk.press();
  desk.clock.jump(3100);
  desk.pet.move({ ...desk.sample, point: { x: 501, y: 400 } }, 1);
  expect(desk.pet.state.longPressMode).toBe('burrow');
  expect(desk.calls).toEqual(['lift burrow']);
});

test('each mode is held, played and home again within its time', async () => {
  for (const { id, normalPlaybackMaxMs } of defaultInteractionPackRegistry.longPressModes) {
    const desk = new Desk(id);
    // Collects the different values of isLocal over all the scenes that were shown. One entry at
    // the end means that it never changed during the game.
    const isPetReplaced = new Set<boolean>();
    desk.pet.onChange(() => desk.pet.state.scene && isPetReplaced.add(desk.pet.state.scene.isLocal));
    desk.press(1);
    await desk.wait(50);
    expect(desk.pet.state.longPressMode).toBe(id);
    desk.isDown = true;
    for (let step = 0; step < 20; step++) {
      desk.pointer = { x: 500 + step * 12, y: 400 + step * 4 };
      await desk.wait(16);
      // 4 is the bit of the middle button, with which this hold began.
      desk.pet.move(desk.sample, 4);
    }
    desk.release();
    await desk.wait(500);
    expect(desk.press(1), `${id} is played`).toBe(false);
    // Together with the 500 ms above, this ends 100 ms after the longest playback that the pack
    // allows.
    await desk.wait(normalPlaybackMaxMs - 400);
    expect(desk.pet.state, id).toMatchObject({ ...atRest, tossVisual: idleTossVisual });
    expect(desk.lifted).toBeNull();
    expect(desk.pet.didActivateLift()).toBe(true);
    // A game on the whole screen leaves the pet in its small window, where it is seen until the stage is there.
    expect([...isPetReplaced], id).toEqual(id === 'toss' ? [] : [id === 'wind-up']);
  }
});

test('everything but letting go takes the pet home without playing', async () => {
  for (const reason of ['blur', 'hidden', 'pointer-cancel', 'invalid'] as const) {
    for (const id of ['toss', 'shot-put', 'wind-up', 'paper-plane'] as const) {
      const desk = new Desk(id);
      desk.press(1);
      await desk.wait(50);
      desk.pet.end(reason);
      await desk.wait(50);
      expect(desk.pet.state, `${id} ${reason}`).toMatchObject(atRest);
      // The first call is the request to lift, and carry calls depend on the timing, so both are
      // left out. Wind-up has nothing for main to take home.
      expect(desk.calls.slice(1).filter((call) => !call.startsWith('carry'))).toEqual(id === 'wind-up' ? [] : ['home']);
    }
  }
});

test('another button that comes and goes during a game neither ends it nor holds it for ever', async () => {
  const desk = new Desk('burrow');
  desk.press(1);
  await desk.wait(50);
  // The buttons are bits: 5 is the middle button together with the primary one, and 4 the middle
  // button alone again.
  for (const buttons of [5, 4]) desk.pet.move(desk.sample, buttons);
  expect(desk.pet.state.longPressMode).toBe('burrow');
  expect(desk.pet.state.dragging).toBe(true);
  // The button that began goes up first. With another one still down, that is a move event.
  desk.pet.move(desk.sample, 1);
  desk.release();
  expect(desk.pet.state.dragging).toBe(false);
});

test('a pet that main takes home is no longer held or played with', async () => {
  for (const id of ['toss', 'burrow', 'shot-put'] as const) {
    // Toss is taken home only while it is held. The other two are also taken home after the
    // release, while they are played.
    for (const isPlayed of [false, id !== 'toss']) {
      const desk = new Desk(id);
      desk.press(1);
      await desk.wait(50);
      if (isPlayed) desk.release();
      await desk.wait(50);
      desk.goHome();
      // No time passes after goHome, so the pushed idle phase alone must bring the pet to rest.
      expect(desk.pet.state, id).toMatchObject(atRest);
    }
  }
});

test('a refused lift shows what is held and plays nothing', async () => {
  // When the lift itself is refused, there is nothing to promote or bring home. When only the
  // promotion is refused, the pet is already lifted and has to be sent home.
  const refusals: [object, string[]][] = [
    [{ canLift: false }, ['lift bubble']],
    [{ canPromote: false }, ['lift bubble', 'promote', 'home']],
  ];
  for (const [refusal, calls] of refusals) {
    const desk = Object.assign(new Desk('bubble'), refusal);
    desk.press(1);
    await desk.wait(50);
    expect(desk.pet.state.scene?.phase).toBe('steering');
    desk.release();
    await desk.wait(50);
    expect(desk.pet.state).toMatchObject(atRest);
    expect(desk.calls).toEqual(calls);
  }
});

test('a bubble feels no wind from moves that were reckoned before the window became its stage', async () => {
  const desk = new Desk('bubble');
  // Reads the number from the props of the element that the scene draws, without rendering it.
  const windEnergy = () =>
    (desk.pet.state.scene!.draw('mossbell', '') as ReactElement<SceneProps<BubbleDriftVisual>>).props.visual.windEnergy;
  desk.press(1);
  await desk.wait(50);
  // Main has already moved the window to 0,24, but this event still carries the corner of the
  // small window and a point beyond the stage. Taken as a real move, it would be a violent gust.
  desk.pet.move({ ...desk.sample, point: { x: 3300, y: 1700 }, pageCorner: { x: 340, y: 312 } }, 4);
  await desk.wait(16);
  desk.pet.move(desk.sample, 4);
  expect(windEnergy()).toBe(0);
  desk.pointer = { x: 600, y: 400 };
  await desk.wait(16);
  desk.pet.move(desk.sample, 4);
  expect(windEnergy()).toBeGreaterThan(0);
});

test('a mode says what to do the first time only', async () => {
  const desk = new Desk('burrow');
  // One pet goes through both rounds. In the first the hint shows after 1400 ms and is gone 200 ms
  // later, in the second it does not come at all.
  for (const hint of ['burrowHint', null]) {
    desk.press(1);
    await desk.wait(1400);
    expect(desk.pet.state.scene?.hint).toBe(hint);
    await desk.wait(200);
    expect(desk.pet.state.scene?.hint).toBeNull();
    desk.pet.end('blur');
    await desk.wait(50);
  }
});

test('a busy page hears of a whole shake at once, and the pet reacts all the same', async () => {
  const desk = new Desk('toss');
  const { x, y } = desk.pointer;
  const started = desk.clock.now();
  desk.press();
  // Six swings of four points, 20 ms apart: 20, 40, 60 and 80 px to the right, then 60, 40, 20 and
  // 0. The last point is where the hand began, so the single move event shows no distance and only
  // the way reveals the shake.
  const way = Array.from({ length: 24 }, (_, step) => {
    const [swing, part] = [Math.floor(step / 4), (step % 4) + 1];
    return { point: { x: x + 20 * (swing % 2 ? 4 - part : part), y }, atMs: started + 20 * step };
  });
  await desk.wait(480);
  desk.pet.move(desk.sample, 1, way);
  expect(desk.pet.state.shake.phase).toBe('reacting');
});

test('a shaken pet lets go of everything and reacts', async () => {
  const desk = new Desk('toss');
  desk.press(1);
  await desk.wait(50);
  // Each swing covers 80 px in 80 ms. The loop stops at the move that starts the reaction, so no
  // time of the reaction has passed when its duration is waited for below.
  for (let swing = 0; swing < 8 && desk.pet.state.shake.phase === 'idle'; swing++) {
    for (let step = 0; step < 5; step++) {
      desk.pointer = { ...desk.pointer, x: desk.pointer.x + (swing % 2 ? -16 : 16) };
      await desk.wait(16);
      desk.pet.move(desk.sample, 4);
    }
  }
  expect(desk.pet.state).toMatchObject({ ...atRest, shake: { phase: 'reacting', sourceWasLifted: true } });
  const { reaction } = desk.pet.state.shake;
  const { reactionDurationMs, recoveryDurationMs } = defaultInteractionPackRegistry.shakeReactions.find(
    ({ id }) => id === reaction,
  )!;
  await desk.wait(reactionDurationMs);
  expect(desk.pet.state.shake.phase).toBe('recovering');
  // A pet that is recovering refuses the press, and the hand that stays down must not start a
  // gesture when the recovery is over.
  expect(desk.press()).toBe(false);
  expect(desk.pet.state.gesturePhase).toBe('idle');
  await desk.wait(recoveryDurationMs);
  expect(desk.pet.state.shake).toMatchObject({ phase: 'idle', reaction: 'none' });
  expect(desk.lifted).toBeNull();
});

test('whatever happens in whatever order, the pet is free again in the end', async () => {
  const number = (max: number) => fc.integer({ min: 0, max });
  const happening = fc.oneof(
    { weight: 3, arbitrary: fc.record({ do: fc.constant('press'), button: number(2) }) },
    { weight: 6, arbitrary: fc.record({ do: fc.constant('move'), x: number(1900), y: number(1000) }) },
    { weight: 4, arbitrary: fc.record({ do: fc.constant('shake'), width: number(90) }) },
    { weight: 3, arbitrary: fc.record({ do: fc.constant('release') }) },
    { weight: 4, arbitrary: fc.record({ do: fc.constant('wait'), milliseconds: number(4000) }) },
    { weight: 2, arbitrary: fc.record({ do: fc.constantFrom('blur', 'hidden', 'lost-capture', 'pointer-cancel') }) },
    {
      weight: 2,
      arbitrary: fc.record({ do: fc.constantFrom('jump', 'display', 'refuse', 'lift', 'packs', 'broken') }),
    },
  );
  // Each happening carries only the fields that belong to its name, so the handlers below may rely
  // on them with an exclamation mark.
  type Happening = { do: string; button?: number; x?: number; y?: number; width?: number; milliseconds?: number };

  const act: Record<string, (desk: Desk, event: Happening) => unknown> = {
    press: (desk, { button }) => desk.press(button),
    move: (desk, { x, y }) => desk.move(x!, y!),
    shake: async (desk, { width }) => {
      for (let swing = 0; swing < 9; swing++) await desk.move(500 + (swing % 2 ? width! : 0), 400, 40);
    },
    release: (desk) => desk.release(),
    wait: (desk, { milliseconds }) => desk.wait(milliseconds!),
    jump: (desk) => desk.clock.jump(3_600_000),
    display: (desk) => desk.goHome(),
    // Both values are worked out from the old canLift before they are assigned. From true and true
    // it goes to false and true, then to true and false, so after the first time exactly one of
    // the two is refused.
    refuse: (desk) => Object.assign(desk, { canLift: !desk.canLift, canPromote: desk.canLift }),
    // Switches lifting off and on again within one turn, which also brings back the default packs.
    lift: (desk) => [false, true].map((liftEnabled) => desk.configure({ liftEnabled })),
    packs: (desk) => desk.configure({ interactionPacks: packsWith('bubble', 'toss') }),
    broken: (desk) => desk.pet.move({ ...desk.sample, point: { x: Number.NaN, y: 0 } }, 1),
  };

  // Every answer takes its own delay of 0 to 400 ms from the stream, so answers may come out of
  // order or long after the gesture they belong to.
  await fc.assert(
    fc.asyncProperty(fc.array(happening, { maxLength: 40 }), fc.infiniteStream(number(400)), async (events, delays) => {
      const desk = new Desk();
      desk.delay = () => delays.next().value;
      for (const event of events as Happening[]) {
        // Names without a handler are reasons to end a gesture, and go to the pet as they are.
        const happen = act[event.do] ?? (() => desk.pet.end(event.do as 'blur'));
        await happen(desk, event);
      }
      // The events may leave a button down. After letting go, twelve seconds give late answers, a
      // flight of 3 seconds and a reaction time to run out.
      desk.release();
      await desk.wait(12_000);
      expect(desk.pet.state).toMatchObject({ ...atRest, tossVisual: { phase: 'idle' }, shake: { phase: 'idle' } });
      expect(desk.lifted).toBeNull();
      // A state that looks at rest could still hide a lock inside the pet, so a new press has to
      // be accepted as well.
      desk.press();
      expect(desk.pet.state.gesturePhase).toBe('pressing');
    }),
    { numRuns: 150 },
  );
});
