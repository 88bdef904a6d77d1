import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { PublicConfig } from '../src/shared/config.ts';
import { startFakeProvider } from './fakes/provider.ts';
import { filesWith } from './harness/filesWith.ts';
import { startPet } from './harness/pet.ts';
import { until } from './harness/until.ts';

test('a newcomer picks a provider, hears what is wrong with a key, and chats with the right one', async () => {
  const rightKey = 'sk-4f1c-the-right-one';
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  provider.reply = ({ headers, body }) => {
    if (headers.authorization !== `Bearer ${rightKey}`) {
      return { status: 401, body: '{"error":{"message":"No such key","type":"invalid_request_error"}}' };
    }
    return body.stream ? { text: ['Hello', ' there!'] } : { body: '{"choices":[{"message":{"content":"pong"}}]}' };
  };
  const pet = await startPet({
    environment: {
      NODE_OPTIONS: `--import ${join(import.meta.dirname, 'fakes/everyProvider.ts')}`,
      VANTREL_TEST_PROVIDER_URL: provider.url,
    },
  });
  const page = await pet.window('pet');
  await page.evaluate('api.showContextMenu()');
  await pet.chooseInMenu('Settings…');
  const settings = await pet.window('settings');
  await settings.click('Model Service');
  await settings.see('Enable advanced chat');
  await settings.click({ css: '[role="combobox"]' });
  await settings.click('Zhipu GLM');

  await settings.click('Test & Enable');
  await settings.see('✗ Please enter an API key before testing');
  expect(provider.requests).toEqual([]);

  await settings.fill({ css: 'input[type="password"]' }, 'sk-wrong');
  await pet.hand.key('Return');
  await settings.see(/^✗ Invalid API key or insufficient permission — .* \(No such key\)$/);
  await settings.fill({ css: 'input[type="password"]' }, rightKey);
  await settings.click('Test & Enable');
  await settings.see('✓ Connected — the key works');
  await settings.see(/^Active: Zhipu GLM · glm-4-flash$/);
  await settings.miss('Enable advanced chat');

  // From here on the key can be used, but nobody gets to see it.
  const shown = await settings.evaluate<string>(
    `document.documentElement.outerHTML + [...document.querySelectorAll('input')].map((field) => field.value)`,
  );
  const config = await settings.evaluate<PublicConfig>('api.getConfig()');
  expect(config.providers.find(({ id }) => id === 'glm')).toMatchObject({ hasKey: true });
  expect(shown + JSON.stringify(config) + pet.said).not.toContain(rightKey);
  expect([pet.screen.home, pet.screen.userData].flatMap((folder) => filesWith(rightKey, folder))).toEqual([]);

  await until('the chat to start', () => page.evaluate('api.isConversationAvailable()'));
  expect(await page.evaluate(`api.sendConversation({ text: 'Hi!' })`)).toMatchObject({ ok: true });
  await until('the pet to ask its provider', () => provider.requests.some(({ body }) => body.stream));
});
