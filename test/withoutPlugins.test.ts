import { expect, onTestFinished, test } from 'vitest';
import { startFakeProvider } from './fakes/provider.ts';
import { reachFor, say, stateOf, untilAtRest } from './harness/livingPet.ts';
import { OtherTime } from './harness/otherTime.ts';
import { startPet } from './harness/pet.ts';
import { until } from './harness/until.ts';

test('with its plugins switched off as a whole, the pet talks, plays and reminds as ever', async () => {
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  const time = new OtherTime();
  const pet = await startPet({
    environment: {
      ...time.environment,
      VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url,
      VANTREL_PLUGIN_REGISTRY_V0: '0',
    },
  });
  const page = await pet.window('pet');
  provider.reply = { text: ['Here I am'] };
  await say(pet, page, 'Hello?');
  await page.see('Here I am');
  await say(pet, page, 'remind me in 30 minutes to drink tea');
  await page.click('Create reminder');
  await page.click('Done');
  time.pass(31 * 60_000);
  await page.see('Remind me in 10 min');
  await page.click('Done');

  await untilAtRest(page);
  await until('the room for words to be given back', async () => (await stateOf(page)).windowLayout === 'compact');
  await reachFor(pet, page);
  await pet.hand.press('middle');
  await until('a game', async () => ((await stateOf(page)).longPressMode ?? 'idle') !== 'idle');
  await pet.hand.release('middle');
  await untilAtRest(page);

  await pet.chooseInTray('Settings…');
  const settings = await pet.window('settings');
  expect(await settings.evaluate('api.getPluginCenterOverview()')).toMatchObject({ enabled: false, items: [] });
});
