import { expect, onTestFinished, test } from 'vitest';
import { startFakeProvider } from './fakes/provider.ts';
import { filesWith } from './harness/filesWith.ts';
import { OtherTime } from './harness/otherTime.ts';
import { startPet } from './harness/pet.ts';
import { until } from './harness/until.ts';
import type { AppWindow } from './harness/window.ts';

/** What the pet says of its own accord, as soon as it does. */
const hear = (page: AppWindow) =>
  until('the pet to speak first', () =>
    page.evaluate<string | null>(
      `document.querySelector('[data-bubble-kind^="proactive"] .bubble-scroll')?.textContent ?? null`,
    ),
  );

test('a line comes in the morning and is liked, a check-in follows and is answered in the chat', async () => {
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  const time = new OtherTime(1, '08:05');
  const pet = await startPet({ environment: { ...time.environment, VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url } });
  const page = await pet.window('pet');

  time.set(1, '09:00');
  const line = await hear(page);
  await page.click('Like');
  await page.see('Liked');
  expect(filesWith('"like"', pet.screen.userData)).toHaveLength(1);
  await page.click('Undo');
  await page.click('Close');
  await page.miss(line);

  time.set(1, '09:30');
  const checkIn = await hear(page);
  expect(checkIn).not.toBe(line);
  await page.see('You can reply if you feel like it.');
  await page.click({ css: '.dock-launcher' });
  await page.fill({ css: '.dock input' }, 'Good idea!');
  await pet.hand.key('Return');
  await page.see('Hello!');
  expect(JSON.stringify(provider.requests[0]?.body)).toContain(JSON.stringify(checkIn).slice(1, -1));
});
