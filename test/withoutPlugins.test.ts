import { expect, test } from 'vitest';
import { reachFor, say, stateOf, untilAtRest } from './harness/livingPet.ts';
import { OtherTime } from './harness/otherTime.ts';
import { startChattyPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('with its plugins switched off as a whole, the pet talks, plays and reminds as ever', async () => {
  const time = new OtherTime();
  const environment = { ...time.environment, VANTREL_PLUGIN_REGISTRY_V0: '0' };
  const { pet, page, provider } = await startChattyPet({ environment });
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

  const settings = await pet.openSettings();
  expect(await settings.evaluate('api.getPluginCenterOverview()')).toMatchObject({ enabled: false, items: [] });
});
