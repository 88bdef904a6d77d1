import { expect, test } from 'vitest';
import type { ConversationListPage, MessagePage } from '../src/shared/conversation.ts';
import { filesWith } from './harness/filesWith.ts';
import { startChattyPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('a word said in an encrypted chat stands in no file, whoever repeats it, and is remembered', async () => {
  const word = 'Zwetschgenmus绒毛';
  const { pet, page, provider } = await startChattyPet();
  await pet.chooseInTray('Conversation Center…');
  const center = await pet.window('chat');
  await until('the chat to start', () => page.evaluate('api.isConversationAvailable()'));
  expect(await center.evaluate(`api.setConversationMode({ mode: 'encrypted' })`)).toMatchObject({ ok: true });

  const say = async () => {
    expect(await page.evaluate(`api.sendConversation({ text: '${word}' })`)).toMatchObject({ ok: true });
    await until('the reply', () => page.evaluate('api.getConversationSnapshot().then((now) => !now.activeRequest)'));
  };
  provider.reply = { text: [`${word}? `, `Yes, ${word}!`] };
  await say();
  provider.reply = { status: 400, body: `I do not like "${word}"` };
  await say();
  provider.reply = { body: `data: {"error":{"message":"${word}"}}\n\n` };
  await say();
  const { home, userData } = pet.screen;
  expect([home, userData].flatMap((folder) => filesWith(word, folder))).toEqual([]);
  expect(await pet.quit()).toBe(0);
  expect([home, userData].flatMap((folder) => filesWith(word, folder))).toEqual([]);

  await pet.start();
  await pet.chooseInTray('Conversation Center…');
  const again = await pet.window('chat');
  const { items } = await until('the history', () =>
    again.evaluate<ConversationListPage>('api.listConversations()').catch(() => null),
  );
  expect(items).toMatchObject([{ title: word, messageCount: 6 }]);
  const request = JSON.stringify({ conversationId: items[0]?.id });
  const messages = await again.evaluate<MessagePage>(`api.getConversationMessages(${request})`);
  expect(messages.items[1]).toMatchObject({ status: 'complete', content: `${word}? Yes, ${word}!` });
});
