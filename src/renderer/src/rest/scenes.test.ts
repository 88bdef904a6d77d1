import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { restSceneIds } from '../../../shared/values.ts';
import { RestScreenProgramme } from './restScreenProgramme.ts';
import { readRestScreenQuery } from './restScreenQuery.ts';
import { resolveRestScene } from './scenes.ts';

const both = readRestScreenQuery('', 0).preferences;
const [walk, football] = restSceneIds;

test.each([
  ['', { host: false, language: 'zh', sessionStartedAt: 7, preferences: both }],
  ['?host=1&lang=en&sessionStartedAt=5', { host: true, language: 'en', sessionStartedAt: 5, preferences: both }],
  ['?host=true&lang=fr&restScreenEnabledSceneIds=,moon', { host: false, language: 'zh', preferences: both }],
  [
    '?restScreenMode=fixed&restScreenFixedSceneId=playground-walk&restScreenEnabledSceneIds=desktop-football',
    { preferences: { mode: 'fixed', fixedSceneId: football, enabledSceneIds: [football] } },
  ],
])('the window shows what its address %s says', (query, view) => {
  expect(readRestScreenQuery(query, 7)).toMatchObject(view);
});

test.each([
  [-5, both, walk, 0, 0],
  [104_999, both, walk, 104_999, 0],
  [105_000, both, football, 0, 1],
  [122_999, both, football, 17_999, 1],
  [123_000, both, walk, 0, 2],
  [300_000, { ...both, enabledSceneIds: [football] }, football, 300_000, 0],
  [300_000, { ...both, mode: 'fixed' as const }, walk, 300_000, 0],
])('after %i ms the right scene is on', (elapsed, preferences, sceneId, sceneElapsedMs, cycleIndex) => {
  expect(resolveRestScene(elapsed, preferences)).toEqual({ sceneId, sceneElapsedMs, cycleIndex });
});

test('a scene that is over fades away behind the next one', () => {
  const clock = new ManualClock(59_000);
  const programme = new RestScreenProgramme({ clock, startedAt: 0, preferences: both });
  const stop = programme.start();
  clock.advance(46_000);
  const { scene, leaving, minute } = programme.state;
  expect([scene.sceneId, leaving?.sceneId, minute]).toEqual([football, walk, 1]);
  clock.advance(1800);
  expect(programme.state.leaving).toBeNull();
  stop();
});
