import fc from 'fast-check';
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { type LiftMoveRequest, liftModes, type PetPosition } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Display } from '../../shell/desktop.ts';
import { display, MemoryDesktop } from '../../shell/memory/index.ts';
import { OpenWindows } from '../windows/openWindows.ts';
import { PetWindowController } from './petWindowController.ts';
import { isReachable } from './remembering.ts';
import { bottomOf, listWorkAreas, rightOf } from './workAreas.ts';

/** Windows emit their events a moment later. */
const events = () => new Promise<void>((done) => setImmediate(done));

async function startPet(displays: Display[], saved: PetPosition | null = null) {
  const { screen, windows } = new MemoryDesktop({ displays });
  const clock = new ManualClock();
  const positions = {
    saved,
    writes: 0,
    getPetPosition: () => positions.saved,
    setPetPosition(x: number, y: number, windowHeight: number, extra: object) {
      positions.writes += 1;
      positions.saved = JSON.parse(JSON.stringify({ x, y, windowHeight, ...extra }));
    },
  };
  const log = { logInfo() {}, logError() {} };
  const open = new OpenWindows({ desktop: { windows }, log, bridgeFolder: '/' });
  const controller = new PetWindowController({
    screen,
    windows: open,
    push: open.push,
    positions,
    log,
    clock,
    random: () => 0.4,
  });
  controller.createPetWindow();
  await events();
  const window = windows.find('pet');
  return { controller, screen, clock, window, windows, positions, pushes: window.page.received };
}

const main = display(1, { x: 0, y: 0, width: 1920, height: 1080 });
const right = display(2, { x: 1920, y: 0, width: 1280, height: 1080 });
const dockedLeft = { x: 0, y: 410, windowHeight: 220, edge: 'left', edgeOffsetRatio: 0.5, displayId: 1 } as const;
const home = { x: 0, y: 410, width: 320, height: 220 };

type Pet = Awaited<ReturnType<typeof startPet>>;

/** Carries the lifted pet to the right, at this speed, for 200 ms. */
function carry({ controller, clock }: Pet, start: [number, number], speed: number): LiftMoveRequest {
  let move: LiftMoveRequest | undefined;
  for (let time = 0; time <= 200; time += 10) {
    const x = start[0] + Math.round((speed * time) / 1000);
    move = { windowPosition: [x, start[1]], pivot: { x, y: 0 }, bodyAngleDeg: 0, tossEnergyEligible: true };
    expect(controller.movePetLift(move)).toBe(true);
    clock.advance(10);
  }
  return move!;
}

const throwIt = (pet: Pet) => {
  pet.controller.beginPetLift({ mode: 'toss' });
  return pet.controller.releasePetLift({ ...carry(pet, [900, 300], 1500), reducedMotion: false });
};

const thrown = (pet: Pet) => expect(throwIt(pet)).toMatchObject({ kind: 'toss' });

test('a dragged pet jumps onto the edge it is let go at, and is remembered there', async () => {
  const { controller, window, positions, pushes } = await startPet([main], { x: 700, y: 300, windowHeight: 220 });
  expect(controller.setPetExpanded(true)).toBe('expanded-above');
  const { position } = controller.beginPetDrag();
  expect(position).toEqual([700, 300]);
  expect(controller.movePetWindow(1_000_001, 0)).toBe(false);
  controller.movePetWindow(12.6, 400);
  expect(window.getBounds()).toMatchObject({ x: 13, y: 400 });
  expect(controller.endPetDrag()).toEqual({ layout: 'compact', edge: 'left', patrolling: false });
  expect(window.getBounds()).toEqual({ ...home, y: 400 });
  expect(positions.saved).toMatchObject({ x: 0, y: 400, edge: 'left', displayId: 1 });
  expect(pushes.at(-1)).toEqual(['pet:windowStateChanged', controller.currentPetWindowState()]);
});

test('a pet with a bubble has it again after the drag', async () => {
  const { controller, window } = await startPet([main], { x: 700, y: 300, windowHeight: 220 });
  controller.setPetExpanded(true);
  controller.beginPetDrag();
  controller.movePetWindow(800, 310);
  expect(controller.endPetDrag()).toMatchObject({ layout: 'expanded-above', edge: 'free' });
  expect(window.getBounds()).toEqual({ x: 800, y: 91, width: 320, height: 440 });
});

test('the place of a moving window is written once, when it rests, and not for every bubble', async () => {
  const { controller, clock, window, positions } = await startPet([main]);
  for (const x of [500, 510]) {
    window.setPosition(x, 300);
    await events();
    clock.advance(399);
  }
  expect(positions.saved).toBeNull();
  clock.advance(1);
  expect(positions.saved).toEqual({ x: 510, y: 300, windowHeight: 220, edge: 'free', displayId: 1 });
  for (const expanded of [true, false]) {
    controller.setPetExpanded(expanded);
    await events();
    clock.advance(400);
  }
  expect(positions.writes).toBe(1);
});

test('a lap leads around the screen and home', async () => {
  const { controller, clock, window, pushes } = await startPet([main], dockedLeft);
  const lap = controller.runPetDockPatrol();
  expect(await controller.runPetDockPatrol()).toEqual({ started: false, completed: false });
  const edges = new Set<string>();
  while (controller.currentPetWindowState().patrolling) {
    clock.advance(500);
    edges.add(controller.currentPetWindowState().edge);
  }
  expect(await lap).toEqual({ started: true, completed: true });
  expect(edges.size).toBe(4);
  expect(window.getBounds()).toEqual(home);
  expect(pushes.at(-1)?.[1]).toEqual({ layout: 'compact', edge: 'left', patrolling: false });
  controller.hidePetWindow();
  expect(await controller.runPetDockPatrol()).toEqual({ started: false, completed: false });
});

test.each<[string, (pet: Pet) => unknown, object]>([
  ['a drag', ({ controller }) => controller.beginPetDrag(), { edge: 'top' }],
  ['a bubble', ({ controller }) => controller.setPetExpanded(true), { edge: 'top', layout: 'expanded-below' }],
  ['hiding', ({ controller }) => controller.hidePetWindow(), { edge: 'top' }],
  [
    'a smaller screen',
    ({ screen }) => screen.change(display(1, { x: 0, y: 0, width: 1000, height: 700 })),
    { edge: 'top' },
  ],
  ['a lift', ({ controller }) => controller.beginPetLift({ mode: 'toss' }), { edge: 'free' }],
  ['closing', ({ window }) => window.close(), { edge: 'free' }],
])('%s ends a lap where the pet is', async (_name, interrupt, state) => {
  const pet = await startPet([main], dockedLeft);
  const lap = pet.controller.runPetDockPatrol();
  while (pet.controller.currentPetWindowState().edge !== 'top') pet.clock.advance(100);
  pet.clock.advance(1000);
  interrupt(pet);
  await events();
  expect(await lap).toEqual({ started: true, completed: false });
  expect(pet.controller.currentPetWindowState()).toMatchObject({ patrolling: false, ...state });
  const { x, y } = pet.window.getBounds();
  pet.clock.advance(100_000);
  expect(pet.window.getBounds()).toMatchObject({ x, y: 0 });
  expect(y).toBe(0);
});

test('a thrown pet flies, lands and docks at home', async () => {
  const pet = await startPet([main, right], dockedLeft);
  thrown(pet);
  expect(pet.window.mouse).toBe('forwarded');
  const phases = () =>
    pet.pushes.flatMap(([channel, payload]) => (channel === 'pet:tossStateChanged' ? [payload] : []));
  pet.clock.advance(5000);
  expect(phases()[0]).toMatchObject({ phase: 'lifted', planId: null });
  expect(phases()[1]).toMatchObject({ phase: 'outbound', planId: 'pet-toss-1', scale: 1 });
  expect(phases().at(-1)).toMatchObject({ phase: 'idle', planId: null });
  expect(pet.window.getBounds()).toEqual(home);
  expect(pet.window.mouse).toBe('taken');
  expect(pet.controller.currentPetWindowState().edge).toBe('left');
  expect(pet.positions.saved).toEqual(dockedLeft);
});

test('a pet that is put down gently stays there', async () => {
  const pet = await startPet([main], dockedLeft);
  pet.controller.beginPetLift({ mode: 'toss' });
  expect(pet.controller.beginPetLift({ mode: 'toss' })).toEqual({ started: false, position: [0, 410], stage: null });
  const release = { ...carry(pet, [700, 300], 200), reducedMotion: false };
  expect(pet.controller.releasePetLift(release)).toEqual({ kind: 'gentle-drop', reason: 'below-threshold' });
  expect(pet.controller.releasePetLift(release)).toEqual({ kind: 'gentle-drop', reason: 'unavailable' });
  expect(pet.window.getBounds()).toMatchObject({ x: 740, y: 300 });
  expect(pet.positions.saved).toEqual({ x: 740, y: 300, windowHeight: 220, edge: 'free', displayId: 1 });

  pet.controller.beginPetLift({ mode: 'toss' });
  pet.controller.releasePetLift({ ...carry(pet, [1900, 300], 0), reducedMotion: false });
  expect(pet.window.getBounds()).toMatchObject({ x: 1600, y: 300 });
});

test('a game has the whole screen, until it is over', async () => {
  const { controller, window, pushes } = await startPet([main], { ...dockedLeft, edge: 'bottom' });
  const { stage, position } = controller.beginPetLift({ mode: 'burrow' });
  expect([position, stage]).toEqual([
    [0, 0],
    { displayId: 1, width: 1920, height: 1040, homeAnchor: { x: 0.5, y: (820 + 168.5) / 1040 } },
  ]);
  expect(window.getBounds()).toEqual(main.workArea);
  controller.setPetExpanded(true);
  controller.beginPetDrag();
  controller.movePetWindow(5, 5);
  expect(window.getBounds()).toEqual(main.workArea);
  expect(controller.enterPetFullscreenStage()).toBe(true);
  expect(window.mouse).toBe('forwarded');
  controller.cancelPetLift();
  expect(window.getBounds()).toEqual({ ...home, x: 800, y: 820 });
  expect(pushes.slice(-2).map(([, payload]) => payload)).toMatchObject([{ edge: 'bottom' }, { phase: 'idle' }]);
  expect(controller.enterPetFullscreenStage()).toBe(false);
});

test.each<[string, (pet: Pet) => void]>([
  ['the screen is locked', ({ controller }) => controller.cancelPetLift()],
  ['the pet is hidden', ({ window }) => window.hide()],
  ['its page breaks', ({ window }) => window.page.emit('render-process-gone', 'crashed')],
  ['its page hangs', ({ window }) => window.emit('unresponsive')],
  ['its page is a new one', ({ window }) => window.page.emit('did-finish-load')],
  ['a display is turned', ({ screen }) => screen.change(display(2, { x: 1920, y: 0, width: 1080, height: 1280 }))],
  ['another display is unplugged', ({ screen }) => screen.detach(2)],
])('a flying pet is home at once when %s', async (_name, interrupt) => {
  const pet = await startPet([main, right], dockedLeft);
  thrown(pet);
  pet.clock.advance(300);
  interrupt(pet);
  await events();
  expect(pet.window.getBounds()).toEqual(home);
  pet.clock.advance(5000);
  expect(pet.window.getBounds()).toEqual(home);
  expect(pet.controller.beginPetLift({ mode: 'toss' })).toMatchObject({ started: true });
});

test.each<[string, (pet: Pet) => void]>([
  ['resting', () => {}],
  ['flying', thrown],
  ['with a bubble', ({ controller }) => void controller.setPetExpanded(true)],
])('a pet that is %s when its display goes finds a new place', async (_name, prepare) => {
  const pet = await startPet([main, right], { ...dockedLeft, x: 1920, displayId: 2 });
  prepare(pet);
  pet.screen.detach(2);
  expect(pet.window.getBounds()).toMatchObject({ x: 0, y: 410 });
  expect(pet.positions.saved).toEqual(dockedLeft);
});

test.each<[string, Partial<PetPosition>, Display[]]>([
  ['free, and its display asleep', {}, [main]],
  ['free, and its display small', {}, [main, display(2, { x: 1920, y: 0, width: 800, height: 600 })]],
  ['docked, and its display asleep', { edge: 'right', edgeOffsetRatio: 0.5, displayId: 2 }, [main]],
])('a pet that is %s for a while, is back in its place afterwards', async (_name, docked, meanwhile) => {
  const { screen, clock, window } = await startPet([main, right], { x: 2880, y: 410, windowHeight: 220, ...docked });
  const before = window.getBounds();
  screen.attach(meanwhile);
  expect(isReachable(window.getBounds(), listWorkAreas(screen))).toBe(true);
  await events();
  clock.advance(1000);
  screen.attach([main, right]);
  expect(window.getBounds()).toEqual(before);
});

test.each<[DockEdge, number, number]>([
  ['left', 0, 411],
  ['right', 1600, 411],
  ['top', 701, 0],
  ['bottom', 701, 820],
])(
  'a pet on the %s edge sits there on a smaller screen, and back where it was on the large one',
  async (edge, x, y) => {
    const saved = {
      x,
      y,
      windowHeight: 220,
      edge,
      edgeOffsetRatio: edge === 'left' || edge === 'right' ? 411 / 820 : 701 / 1600,
    };
    const { controller, screen, clock, window, positions } = await startPet([main], { ...saved, displayId: 1 });
    for (const expanded of [false, true]) {
      controller.setPetExpanded(expanded);
      const before = window.getBounds();
      screen.change(display(1, { x: 0, y: 0, width: 801, height: 600 }));
      const { x: left, y: top, width, height } = window.getBounds();
      expect({ left, top, right: 801 - left - width, bottom: 560 - top - height }).toMatchObject({ [edge]: 0 });
      // The window manager keeps what it can of the place, and leaves the window there on the large screen.
      window.setPosition(Math.min(left, 300), Math.min(top, 200));
      await events();
      screen.change(main);
      expect(window.getBounds()).toEqual(before);
      clock.advance(1000);
      expect(positions.saved).toEqual({ ...saved, displayId: 1 });
    }
  },
);

test('a pet that makes way comes back without the keyboard, and only if it could be seen', async () => {
  const { controller, window, windows } = await startPet([main]);
  const settings = windows.create({ role: 'settings', bridge: '', title: '', width: 1, height: 1 });
  settings.show();
  expect(controller.captureAndHidePet()).toBe(true);
  expect(controller.captureAndHidePet()).toBe(false);
  controller.restorePet(false);
  expect(window.isVisible()).toBe(false);
  controller.restorePet(true);
  expect([window.isVisible(), settings.isFocused()]).toEqual([true, true]);
  window.close();
  await events();
  controller.restorePet(true);
  await events();
  expect([windows.find('pet').isVisible(), settings.isFocused()]).toEqual([true, true]);
});

test('files are taken where the character is, except while it is carried', async () => {
  const pet = await startPet([main], dockedLeft);
  const { controller, pushes } = pet;
  expect(pet.windows.open.map(({ role }) => role)).toEqual(['pet']);
  controller.setDesktopArchiveActive(true);
  const target = () => pet.windows.find('pet-drop');
  controller.setDropTargetBounds({ x: 20.4, y: 30, width: 100, height: 90 });
  expect([target().isVisible(), target().getBounds()]).toEqual([true, { x: 20, y: 440, width: 100, height: 90 }]);
  controller.setDropTargetBounds({ x: -70, y: 30, width: 100, height: 90 });
  expect(target().getBounds()).toEqual({ x: 0, y: 440, width: 30, height: 90 });

  controller.beginPetLift({ mode: 'toss' });
  carry(pet, [300, 300], 0);
  controller.setDropTargetBounds({ x: 25, y: 30, width: 100, height: 90 });
  await events();
  expect(target().isVisible()).toBe(false);
  controller.cancelPetLift();
  expect([target().isVisible(), target().getBounds().x]).toEqual([true, 25]);

  pet.window.hide();
  await events();
  expect(target().isVisible()).toBe(false);
  pet.window.show();
  await events();
  const first = target();
  controller.setDesktopArchiveActive(false);
  expect([first.isDestroyed(), pushes.at(-1)]).toEqual([true, ['pet:desktopArchiveDragActive', false]]);
  controller.setDesktopArchiveActive(true);
  expect([target() === first, target().isVisible()]).toEqual([false, true]);
  pet.window.close();
  await events();
  expect(pet.windows.open).toEqual([]);
});

test('a page that dies is loaded again at once, and after a second death when the pet is called', async () => {
  const { window, clock, controller } = await startPet([main]);
  const die = () => window.page.emit('render-process-gone', 'crashed');
  window.hide();
  die();
  await events();
  expect(window.isVisible()).toBe(false);
  window.show();
  clock.advance(60_000);
  die();
  expect([window.page.reloads, window.isVisible()]).toEqual([2, true]);
  clock.advance(59_999);
  die();
  expect([window.page.reloads, window.isVisible()]).toEqual([2, false]);
  for (let press = 0; press < 3; press++) {
    controller.togglePetWindow();
    await events();
  }
  expect([window.page.reloads, window.isVisible()]).toEqual([3, true]);
});

/** No desktop shows two displays at one place, unless they show the same. */
const withoutOverlaps = (displays: Display[]): Display[] =>
  displays.filter(({ bounds: one }, index) =>
    displays.slice(0, index).every(({ bounds: other }) => {
      const isBeside = one.x >= rightOf(other) || other.x >= rightOf(one);
      return isBeside || one.y >= bottomOf(other) || other.y >= bottomOf(one);
    }),
  );

/** Displays that stand beside, above or below each other, like those on a real desk. */
const desks = fc
  .array(
    fc.record({
      width: fc.integer({ min: 700, max: 3840 }),
      height: fc.integer({ min: 600, max: 2400 }),
      neighbour: fc.nat(),
      side: fc.constantFrom('left', 'right', 'above', 'below'),
      shift: fc.integer({ min: -500, max: 500 }),
      gap: fc.constantFrom(0, 0, 1, 30),
      scaleFactor: fc.constantFrom(1, 1.5, 2, 3),
    }),
    { minLength: 1, maxLength: 4 },
  )
  .map((shapes) => {
    const all: Display[] = [];
    for (const [index, { width, height, neighbour, side, shift, gap, scaleFactor }] of shapes.entries()) {
      const beside = all[neighbour % all.length]?.bounds ?? { x: -300, y: -200, width: 0, height: 0 };
      const [x, y] = {
        left: [beside.x - width - gap, beside.y + shift],
        right: [beside.x + beside.width + gap, beside.y + shift],
        above: [beside.x + shift, beside.y - height - gap],
        below: [beside.x + shift, beside.y + beside.height + gap],
      }[side] as [number, number];
      all.push(display(index + 1, { x, y, width, height }, { scaleFactor }));
    }
    return withoutOverlaps(all);
  });

const somewhere = fc.tuple(fc.integer({ min: -5000, max: 5000 }), fc.integer({ min: -5000, max: 5000 }));

/** Everything that can happen to a pet, in any order. */
const happenings = fc.oneof(
  somewhere.map(([x, y]) => ({ controller }: Pet) => {
    controller.beginPetDrag();
    controller.movePetWindow(x, y);
  }),
  fc.constant(({ controller }: Pet) => void controller.endPetDrag()),
  fc.boolean().map(
    (expand) =>
      ({ controller }: Pet) =>
        void controller.setPetExpanded(expand),
  ),
  fc.constantFrom(...liftModes).map(
    (mode) =>
      ({ controller }: Pet) =>
        void controller.beginPetLift({ mode }),
  ),
  fc.record({ from: somewhere, to: somewhere }).map(({ from, to }) => ({ controller, clock }: Pet) => {
    const move = { bodyAngleDeg: 20, tossEnergyEligible: true, reducedMotion: false };
    for (const windowPosition of [from, to]) {
      controller.movePetLift({ ...move, windowPosition, pivot: { x: windowPosition[0], y: windowPosition[1] } });
      clock.advance(40);
    }
    controller.releasePetLift({ ...move, pivot: { x: to[0], y: to[1] } });
  }),
  fc.constant(({ controller }: Pet) => void controller.enterPetFullscreenStage()),
  fc.constant(({ controller }: Pet) => controller.cancelPetLift()),
  fc.constant(({ controller }: Pet) => void controller.runPetDockPatrol()),
  fc.constant(({ controller, clock, window }: Pet) => {
    controller.stopPetDockPatrol();
    const isDocked = controller.currentPetWindowState().edge !== 'free';
    const before = window.getBounds();
    void controller.runPetDockPatrol();
    clock.advance(100_000);
    if (isDocked) expect(window.getBounds()).toEqual(before);
  }),
  fc.constant(({ controller }: Pet) => controller.togglePetWindow()),
  fc.constantFrom(100, 1000, 100_000).map(
    (time) =>
      ({ clock }: Pet) =>
        clock.advance(time),
  ),
  desks.map(
    (displays) =>
      ({ screen }: Pet) =>
        screen.attach(displays),
  ),
  fc.nat(3).map((index) => ({ screen }: Pet) => {
    const all = screen.getAllDisplays();
    screen.detach(all[index % all.length]!.id);
  }),
  fc.nat(3).map((index) => ({ screen }: Pet) => {
    const all = screen.getAllDisplays();
    const turned = all[index % all.length]!;
    const { x, y, width, height } = turned.bounds;
    const others = all.filter((one) => one !== turned);
    screen.attach(withoutOverlaps([display(turned.id, { x, y, width: height, height: width }), ...others]));
  }),
);

test('whatever happens to the pet and its displays, it ends where it can be reached, and comes back there', async () => {
  await fc.assert(
    fc.asyncProperty(desks, fc.array(happenings, { maxLength: 14 }), async (displays, happened) => {
      const pet = await startPet(displays);
      const { controller, clock, screen, window, positions } = pet;
      for (const happen of happened) {
        happen(pet);
        await events();
      }
      controller.endPetDrag();
      clock.advance(100_000);
      controller.cancelPetLift();
      expect(isReachable(window.getBounds(), listWorkAreas(screen))).toBe(true);
      expect(window.mouse).toBe('taken');
      expect(controller.setPetExpanded(false)).toBe('compact');
      await events();
      clock.advance(1000);
      const again = await startPet(screen.getAllDisplays(), positions.saved);
      expect(again.window.getBounds()).toEqual(window.getBounds());
      expect(again.controller.currentPetWindowState()).toEqual(controller.currentPetWindowState());
      expect(controller.beginPetLift({ mode: 'toss' }).started).toBe(true);
    }),
    { numRuns: 300 },
  );
});
