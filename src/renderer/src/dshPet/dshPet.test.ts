/*
 * Tests the small pet without a browser: a manual clock, a plain object as storage and a scripted
 * `fetch` stand in for the page. `openPage` starts a whole `SmallPet` and returns the levers that
 * a test pulls, while the film, the phrase bags, the place and the pure functions are tested
 * directly. Time moves only when a test advances the clock, and answers arrive only after
 * `settle`, so a test that involves the observer must advance first, then settle, then look.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { Film, type Scene } from './film.ts';
import { backgroundCounts, spriteUrlOf } from './overlayStatus.ts';
import { describeSessions } from './pageSessions.ts';
import { Place, placePanel } from './place.ts';
import { Memory } from './preferences.ts';
import { PhraseBags } from './responses.ts';
import { SmallPet } from './smallPet.ts';
import { petTexts } from './texts.ts';

/**
 * The caller keeps the object it passes in, so a test can read what was written and change it as
 * another tab would.
 */
function memoryWith(stored: Record<string, string> = {}): Memory {
  return new Memory(() => ({
    getItem: (key) => stored[key] ?? null,
    setItem: (key, value) => {
      stored[key] = value;
    },
    removeItem: (key) => {
      delete stored[key];
    },
  }));
}

/**
 * `nativePetOf` ignores a snapshot with another schema version, so the number here has to match
 * the shared constant.
 */
const phaseSnapshot = (phase: string, transition: object | null = null) => ({
  schemaVersion: 2,
  foreground: { sessionKey: 'ABCD', phase, confidence: 'verified', updatedAt: '' },
  summary: { running: 2, needsInput: 1, ready: 0, blocked: 0 },
  transition,
});

/** A pet in a page, with an observer that answers what the test puts into `observer`. */
function openPage(stored: Record<string, string> = {}, first: object = {}) {
  const clock = new ManualClock(Date.UTC(2027, 0, 1));
  // Serialized afresh for each status request, so a change that a test makes here shows in the
  // next answer.
  const observer: Record<string, unknown> = {
    observer: true,
    vantrelConnected: true,
    webPetProtocolVersion: 2,
    actionProtocolVersion: 1,
    uiCapability: 'secret',
    ...first,
  };
  // `isGone` makes requests fail, `refuses` holds the reason for turning down actions, and `posts`
  // collects every body that was sent.
  const page = { isGone: false, refuses: '', isVisible: true, posts: [] as Record<string, unknown>[] };
  const answer = (body: object, status = 200) => new Response(JSON.stringify(body), { status });
  const listeners: (() => void)[] = [];
  const listen = (listener: () => void) => {
    listeners.push(listener);
    return () => {};
  };
  const pet = new SmallPet({
    clock,
    fetch: async (_, request) => {
      // `fetch` rejects with a `TypeError` when the network fails.
      if (page.isGone) throw new TypeError('gone');
      // A request without a body asks for the status. One with a body is an action if it names
      // one, and otherwise a report about the page.
      if (!request?.body) return answer(observer);
      const body = JSON.parse(String(request.body));
      page.posts.push(body);
      if (!body.action) return answer({});
      return page.refuses ? answer({ reason: page.refuses }, 409) : answer({ accepted: true, requestId: 'r1' }, 202);
    },
    memory: memoryWith(stored),
    random: () => 0.5,
    newId: () => 'tab-0001',
    language: () => 'en',
    isPageVisible: () => page.isVisible,
    hasFocus: () => true,
    onVisibility: listen,
    onInteraction: () => () => {},
  });
  const leave = pet.start();
  const settle = async () => {
    // The turns let chained promises run on, and the real timer after them lets work finish that
    // needs more than microtasks. The manual clock does not move meanwhile.
    for (let turn = 0; turn < 20; turn++) await Promise.resolve();
    await new Promise((resolve) => setTimeout(resolve));
  };
  const pass = async (milliseconds: number) => {
    clock.advance(milliseconds);
    await settle();
  };
  const feedback = () => pet.state.feedback && `${pet.state.feedback.isError ? '! ' : ''}${pet.state.feedback.text}`;
  const hide = () => {
    // The flag changes before the listeners hear of it, because one that asks at once must see the
    // new value.
    page.isVisible = false;
    for (const tell of listeners) tell();
  };
  return { clock, observer, page, pet, settle, pass, feedback, hide, leave };
}

test('a pet that has left the page tells nothing more, also when an answer was still on its way', async () => {
  const { page, pass, leave } = openPage();
  // Nothing has settled yet, so whatever `start` asked for is still unanswered here.
  leave();
  await pass(60_000);
  expect(page.posts).toEqual([]);
});

test('what the user picks is played here at once and there when the desktop has heard it', async () => {
  const { observer, page, pet, settle, pass, feedback } = openPage();
  await settle();
  await pet.play('celebrate');
  expect([pet.scene.activity, feedback(), pet.state.isBusy]).toEqual(['completed', 'sent', true]);
  expect(petTexts.en.phrases.done).toContain(pet.state.answer?.phrase);
  // The id that the scripted `fetch` gave the accepted action. The pet stays busy until the status
  // names it.
  observer.lastAcknowledgedActionId = 'r1';
  await pass(1000);
  expect([feedback(), pet.state.isBusy, pet.state.answer]).toEqual(['actionReceived', false, undefined]);
  // Reasons for a refusal that the pet knows get their own text, and an unknown one falls back to
  // `retry`.
  for (const [reason, told] of [
    ['TAB_STALE', '! staleTab'],
    ['RATE_LIMITED', '! rateLimited'],
    ['odd', '! retry'],
  ] as const) {
    page.refuses = reason;
    await pet.play('greet');
    expect(feedback()).toBe(told);
    await pass(1000);
  }
  pet.prefer({ crossActions: false });
  const sent = page.posts.filter(({ action }) => action).length;
  await pet.play('rest');
  expect([feedback(), page.posts.filter(({ action }) => action).length]).toEqual(['localOnly', sent]);
});

test('without the desktop, or with an old observer, the user is told what to do', async () => {
  const off = { 'vantrel-pal:web-pet-local-interaction:v1': 'false' };
  const alone = openPage(off, { vantrelConnected: false });
  await alone.settle();
  expect(alone.pet.canPlay).toBe(false);
  await alone.pet.play('greet');
  expect(alone.feedback()).toBe('! unavailable');
  // `canAct` needs a text as capability, so null stands for an observer that is too old, and not
  // even a report is posted to it.
  const old = openPage(off, { uiCapability: null });
  await old.settle();
  await old.pet.play('greet');
  expect([old.feedback(), old.page.posts]).toEqual(['! upgrade', []]);
  const gone = openPage();
  await gone.settle();
  gone.page.isGone = true;
  await gone.pass(1000);
  expect(gone.pet.state.status.vantrelConnected).toBe(false);
  gone.pet.touch();
  expect(gone.pet.state.answer?.phase).toBe('received');
});

test('the observer hears of the page when something changes there, and every five seconds', async () => {
  const { page, pet, settle, pass, hide } = openPage();
  await settle();
  // Empties the list as it reads, so each call tells only what was posted since the last one.
  const told = () => page.posts.splice(0).map(({ visibility, petVisible }) => `${visibility} ${petVisible}`);
  expect(told()).toEqual(['visible true']);
  // Four seconds bring no report, and the fifth brings the next one.
  await pass(4000);
  expect(told()).toEqual([]);
  await pass(1000);
  expect(told()).toEqual(['visible true']);
  pet.prefer({ hidden: true });
  hide();
  await settle();
  expect(told()).toEqual(['visible false', 'hidden false']);
});

test('a touch is answered, not two in a row, and news that matter go first', async () => {
  const { clock, observer, pet, settle, pass } = openPage();
  await settle();
  pet.touch();
  const first = pet.state.answer;
  clock.advance(700);
  pet.touch();
  expect(pet.state.answer).toBe(first);
  const news = (id: string, phase: string) => {
    const transition = { id, phase, kind: 'phase_changed', occurredAt: new Date(clock.now()).toISOString() };
    observer.nativePet = phaseSnapshot(phase, transition);
  };
  // The observer is asked every second.
  await pass(1300);
  // The advances so far add up to 2,000 ms. In each round 900 ms stop short of the next full
  // second and 100 ms reach it, so the news arrives just after the touch was answered.
  for (const [phase, isAnswering] of [
    ['working', true],
    ['failed', false],
  ] as const) {
    await pass(900);
    pet.touch();
    news(phase, phase);
    await pass(100);
    expect([phase, pet.state.answer !== undefined]).toEqual([phase, isAnswering]);
  }
  // Longer than the 10 seconds for which a change counts as news.
  await pass(11_000);
  expect([pet.state.news, backgroundCounts(pet.state.status)]).toEqual([
    undefined,
    expect.objectContaining({ running: 2 }),
  ]);
});

test('each film plays in its time, once where that is enough, and stands still for who wants it', () => {
  const clock = new ManualClock(20_000);
  const film = new Film(clock);
  const scene: Scene = { activity: 'ready', transition: undefined, isStrict: false, level: 'standard', isStill: false };
  film.play(scene);
  // The strip for `ready` has five frames of 180 ms, so after 720 ms the last one shows. At 900 ms
  // the strip is over and `idle` follows from its first frame.
  clock.advance(4 * 180);
  expect(film.state).toEqual({ row: 4, frame: 4 });
  clock.advance(180);
  expect(film.state).toEqual({ row: 0, frame: 0 });
  film.play({ ...scene, activity: 'working', level: 'lively' });
  clock.advance(140);
  expect(film.state).toEqual({ row: 8, frame: 1 });
  // An old change is not news.
  const transition = { id: 'x', phase: 'completed', occurredAt: new Date(clock.now() - 11_000).toISOString() };
  // The change is 11 seconds old and the scene is strict, so the strip that plays once is skipped
  // for the one after it, `idle` in row 0.
  film.play({ ...scene, activity: 'completed', transition, isStrict: true });
  expect(film.state.row).toBe(0);
  // A still scene sets no timer at all, which the clock shows by having no next alarm.
  film.play({ ...scene, activity: 'tooling', isStill: true });
  clock.advance(10_000);
  expect([film.state, clock.nextAlarm]).toEqual([{ row: 7, frame: 0 }, Number.POSITIVE_INFINITY]);
});

test('every phrase comes once before any comes again, and none twice in a row', () => {
  let seed = 1;
  const bags = new PhraseBags(() => {
    // A repeatable generator: the products stay far below 2^53, so they are exact, and the seed
    // never becomes 0.
    seed = (seed * 16_807) % 2_147_483_647;
    return seed / 2_147_483_647;
  });
  let last = '';
  for (let round = 0; round < 200; round++) {
    const phrases = Array.from({ length: 5 }, () => bags.next('en', 'here'));
    expect(new Set(phrases).size).toBe(5);
    // Within a round the five differ, so a repetition could only occur where two rounds meet.
    expect(phrases[0]).not.toBe(last);
    last = phrases[4] ?? '';
  }
});

test('it is dragged, but not by a trembling hand, and stays on the page', () => {
  const key = 'vantrel-pal:overlay-position:v1';
  const stored = { [key]: '{"x":5000,"y":5000}' };
  const page = { width: 1280, height: 800 };
  const size = { width: 200, height: 154 };
  const corner = { x: 1062, y: 630 };
  // Both are replaced when `start` subscribes, and do nothing before that.
  let resize = () => {};
  let hear = (_key: string) => {};
  const place: Place = new Place({
    memory: memoryWith(stored),
    page: () => page,
    // Reads `place` while it is being defined, which works because the constructor does not
    // measure.
    measure: () => ({ ...size, ...(place.state.position ?? corner) }),
    onResize: (listener) => {
      resize = listener;
      return () => {};
    },
    onStored: (listener) => {
      hear = listener;
      return () => {};
    },
  });
  place.start();
  // Clamped to the page less the margin of 8: 1280 - 200 - 8 = 1072 and 800 - 154 - 8 = 638.
  expect(place.state.position).toEqual({ x: 1072, y: 638 });
  let taps = 0;
  const press = (...moves: [x: number, y: number][]) => {
    place.press({ x: 1100, y: 700 }, () => (taps += 1));
    for (const [x, y] of moves) place.drag({ x, y });
    place.release();
  };
  // Four pixels are below the slop of five, so this is a tap.
  press([1104, 700]);
  expect([taps, place.state.position]).toEqual([1, { x: 1072, y: 638 }]);
  // Five pixels start the drag. The grip is 1100 - 1072 = 28 and 700 - 638 = 62, so the pointer at
  // 600, 400 puts the overlay at 572, 338.
  press([1095, 700], [600, 400]);
  expect([taps, place.state.position]).toEqual([1, { x: 572, y: 338 }]);
  page.width = 400;
  resize();
  // The position is this tab's own, so the clamped one is stored: 400 - 200 - 8 = 192.
  expect(stored[key]).toBe('{"x":192,"y":338}');
  // A position from another tab, whose page is larger, fits in here without being stored.
  stored[key] = '{"x":900,"y":100}';
  hear(key);
  resize();
  expect([place.state.position, stored[key]]).toEqual([{ x: 192, y: 100 }, '{"x":900,"y":100}']);
  place.reset();
  expect([place.state.position, stored]).toEqual([null, {}]);
  // The user shows the pet while the panel is open, so the overlay grows upwards.
  place.makeRoom({ width: 310, height: 430 });
  // The top edge is now at 518, which leaves 518 - 8 - 8 = 502 above. `resize` reuses the panel
  // size given last.
  corner.y -= 112;
  resize();
  expect(place.state.panel).toMatchObject({ side: 'above', height: 502 });
});

test('the panel opens where there is room', () => {
  const page = { width: 1280, height: 800 };
  const panel = { width: 310, height: 430 };
  // Relies on `placePanel` returning side, align and height in that order. At the top, 800 - 8 -
  // 154 - 8 - 8 leaves 622 below.
  const at = (x: number, y: number) => Object.values(placePanel({ x, y, width: 200, height: 154 }, page, panel));
  expect([at(8, 8), at(1072, 8), at(8, 638), at(1072, 638)]).toEqual([
    ['below', 'left', 622],
    ['below', 'right', 622],
    ['above', 'left', 622],
    ['above', 'right', 622],
  ]);
});

test('what the page and the observer say is not taken at its word', () => {
  const url = (petAssetUrl: unknown) => spriteUrlOf({ petAssetUrl } as object);
  expect(url('/vantrel-pal/pets/brindelkit.webp')).toContain('brindelkit');
  for (const odd of ['/vantrel-pal/pets/../x.webp', 'http://evil.example/x.webp', 5]) {
    expect(url(odd)).toBe('/vantrel-pal/pets/mossbell.webp');
  }
  // The number is no id and `gone` has no entry, so both drop out. An empty object still counts as
  // a pending interaction, and a time that is no count becomes 0.
  const list = { ids: ['a', 5, 'gone'], byId: { a: { running: true, pendingInteraction: {}, updatedAt: 'x' } } };
  expect(JSON.parse(describeSessions(list))).toEqual({
    foregroundSessionId: null,
    sessionSignals: [{ sessionId: 'a', running: true, pending: true, completed: false, updatedAt: 0 }],
  });
});
