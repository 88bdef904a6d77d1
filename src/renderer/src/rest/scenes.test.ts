/*
 * Checks how the window's address becomes preferences, how these and the time select a scene, and
 * how one scene gives way to the next. The walk's layers are tested for even movement as well.
 * Where time has to pass, a manual clock is advanced, so no test really waits.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { restSceneIds } from '../../../shared/values.ts';
import { RestScreenProgramme } from './restScreenProgramme.ts';
import { readRestScreenQuery } from './restScreenQuery.ts';
import { resolveRestScene } from './scenes.ts';
import { type LayerName, layers, scrolled, WalkTime } from './walk.ts';

/**
 * An address without parameters enables all scenes in rotation.
 */
const both = readRestScreenQuery('', 0).preferences;
const [walk, football] = restSceneIds;

// Only `host=1` counts as the host, an unknown language becomes Chinese, and a list without a
// known scene enables all. In the last row the fixed scene isn't enabled, so the enabled one
// replaces it.
test.each([
  ['', { host: false, language: 'zh', sessionStartedAt: 7, preferences: both }],
  ['?host=1&lang=en&sessionStartedAt=5', { host: true, language: 'en', sessionStartedAt: 5, preferences: both }],
  ['?host=true&lang=fr&restScreenEnabledSceneIds=,moon', { host: false, language: 'zh', preferences: both }],
  [
    '?restScreenMode=fixed&restScreenFixedSceneId=playground-walk&restScreenEnabledSceneIds=desktop-football',
    { preferences: { mode: 'fixed', fixedSceneId: football, enabledSceneIds: [football] } },
  ],
])('the window shows what its address %s says', (query, view) => {
  // The 7 stands in for the current time when the address has no start.
  expect(readRestScreenQuery(query, 7)).toMatchObject(view);
});

// A full round takes 105_000 + 18_000 = 123_000 ms. A scene on its own keeps counting past its
// duration.
test.each([
  [-5, both, walk, 0, 0],
  [104_999, both, walk, 104_999, 0],
  [105_000, both, football, 0, 1],
  [122_999, both, football, 17_999, 1],
  [123_000, both, walk, 0, 2],
  [300_000, { ...both, enabledSceneIds: [football] }, football, 300_000, 0],
  [300_000, { ...both, mode: 'fixed' as const }, walk, 300_000, 0],
])('after %i ms the right scene is on', (elapsed, preferences, sceneId, sceneElapsedMs, cycleIndex) => {
  // The rows that spread `both` into a new object are those with a single scene.
  const isOnly = preferences !== both;
  expect(resolveRestScene(elapsed, preferences)).toEqual({ sceneId, sceneElapsedMs, cycleIndex, isOnly });
});

test('a scene that is over fades away behind the next one', () => {
  const clock = new ManualClock(59_000);
  const programme = new RestScreenProgramme({ clock, startedAt: 0, preferences: both });
  const stop = programme.start();
  // 59 s and 46 s make 105 s, exactly the end of the walk.
  clock.advance(46_000);
  const { scene, leaving, minute } = programme.state;
  expect([scene.sceneId, leaving?.sceneId, minute]).toEqual([football, walk, 1]);
  clock.advance(1800);
  expect(programme.state.leaving).toBeNull();
  stop();
});

test.each<[LayerName, number[]]>([
  ['distant', [0, 1]],
  ['midground', [1, 2]],
  ['track', [3]],
  ['foreground', [5]],
])('the %s moves evenly, also where its picture begins anew', (layer, pixels) => {
  const clock = new ManualClock(0);
  const time = new WalkTime(clock, 0);
  const { length, periodMs } = layers[layer];
  const steps = new Set<number>();
  let place = 0;
  const stop = time.start();
  time.onChange(() => {
    const next = scrolled(layer, time.state, length);
    // Adding the length keeps the step positive where the picture begins anew: with a length of
    // 100, from 99 to 1 is a step of 2.
    steps.add((next - place + length) % length);
    place = next;
  });
  clock.advance(1.1 * periodMs);
  stop();
  expect([...steps].sort()).toEqual(pixels);
});
