import { expect, test } from 'vitest';
import type { AgentRuntimeOverview } from '../src/shared/agentRuntime.ts';
import { prepareDsh } from './harness/dshWeb.ts';
import { filesWith } from './harness/filesWith.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('both pets follow DeepSeek Harness, greet each other, and know when the other one has gone', async () => {
  const dsh = await prepareDsh();
  const pet = await startPet({ environment: dsh.environment });
  const desktop = await pet.window('pet');
  const settings = await pet.openSettings('Plugin Center', 'Agent Linking');
  await settings.click('Install integration');
  await settings.click('Run local self-test');
  await settings.see(/passed self-test/);

  const end = await dsh.serve(pet);
  const page = await dsh.openPage();
  await page.see('Pet is nearby · Idle');
  await page.ask('Where is the treasure?');
  await desktop.see('This round is done. Come take a look.');
  await page.see('Pet is nearby · Done');
  // It may have closed by itself on a busy machine.
  await desktop.evaluate(`void document.querySelector('.bubble-close')?.click()`);

  await page.celebrate();
  await desktop.see('Done — time to celebrate!');
  await desktop.miss('Done — time to celebrate!');

  const seesPage = async (isThere: boolean) => {
    const { dshWebPet } = await settings.evaluate<AgentRuntimeOverview>('api.getAgentRuntimeOverview()');
    return dshWebPet?.clientLoaded === isThere;
  };
  await until('the pet to see the page', () => seesPage(true));
  const other = await dsh.openPage();
  await other.see('Pet is nearby · Done');
  page.close();
  await end();
  await other.see('Waiting for desktop pet');
  await dsh.serve(pet);
  await other.see('Pet is nearby · Idle');
  other.close();
  await until('the pet to miss the pages', () => seesPage(false));

  const last = await dsh.openPage();
  await pet.quit();
  await last.see('Waiting for desktop pet');
  expect(filesWith('treasure', pet.screen.userData)).toEqual([]);
});
