import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type FakeProvider, startFakeProvider } from '../../../test/fakes/provider.ts';
import type { ConversationEvent, ConversationListPage, MessagePage } from '../../shared/conversation.ts';
import { MemoryDesktop } from '../../shell/memory/index.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { launch } from './launch.ts';

let home: string;
let provider: FakeProvider;
let desktop: MemoryDesktop;
beforeEach(async () => {
  home = temporaryFolder();
  provider = await startFakeProvider();
  desktop = new MemoryDesktop({ home, appPath: join(import.meta.dirname, '../../..') });
  await launch(desktop, { VANTREL_USER_DATA_DIR: join(home, 'data'), VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url });
});
afterEach(async () => {
  desktop.app.quit();
  await expect.poll(() => desktop.app.ended).toBe(0);
  await provider.close();
});

const pet = () => desktop.windows.find('pet').page;
const events = () =>
  pet()
    .received.filter(([channel]) => channel === 'conversation:event')
    .map(([, event]) => event as ConversationEvent);

/** Sends from the pet and waits until the request has ended. */
async function say(text: string): Promise<ConversationEvent> {
  expect(await pet().invoke('conversation:send', { text })).toMatchObject({ ok: true });
  await expect.poll(() => events().at(-1)?.type).toMatch(/^request-(completed|failed|cancelled)$/);
  return events().at(-1)!;
}

async function openCenter() {
  await pet().invoke('window:openConversation');
  return desktop.windows.find('chat').page;
}

test('what is stored is what the model said, to the character, however the network cuts it', {
  timeout: 30_000,
}, async () => {
  const center = await openCenter();
  await center.invoke('conversation:setMode', { mode: 'encrypted' });
  const { conversationId } = (await center.invoke('conversation:create')) as { conversationId: string };
  const reply = fc.record({
    said: fc.string({ unit: 'binary', minLength: 1, maxLength: 3_000 }).filter((text) => text.trim() !== ''),
    pieceLength: fc.integer({ min: 1, max: 200 }),
    bytesAtOnce: fc.integer({ min: 1, max: 4_000 }),
  });
  const tellAndRead = async ({
    said,
    pieceLength,
    bytesAtOnce,
  }: {
    said: string;
    pieceLength: number;
    bytesAtOnce: number;
  }) => {
    const pieces = Math.ceil(said.length / pieceLength);
    const text = Array.from({ length: pieces }, (_, index) =>
      said.slice(index * pieceLength, (index + 1) * pieceLength),
    );
    provider.reply = { text, bytesAtOnce };
    expect(await say('Tell me')).toMatchObject({ type: 'request-completed', content: said });
    const { items } = (await center.invoke('conversation:getMessages', { conversationId })) as MessagePage;
    expect(items.at(-1)?.content).toBe(said);
  };
  await fc.assert(fc.asyncProperty(reply, tellAndRead), { numRuns: 20 });
});

test('a conversation is saved where the user wants it, for nobody else to read', async () => {
  await say('Hello');
  const center = await openCenter();
  const { items } = (await center.invoke('conversation:list')) as ConversationListPage;
  const path = join(home, `${'n'.repeat(250)}.md`);
  desktop.dialog.answers.push(1, path);
  const conversationId = items[0]?.id;
  expect(await center.invoke('conversation:exportMarkdown', { conversationId })).toEqual({
    ok: true,
    status: 'exported',
  });
  expect(desktop.dialog.shown.at(-1)).toMatchObject({ defaultPath: 'Hello.md' });
  expect(readFileSync(path, 'utf8')).toMatch(
    /^# Hello\n\n> Exported at: .*## You · .*\n\nHello\n\n## Vantrel · .*\n\nHello!\n$/s,
  );
  expect(statSync(path).mode & 0o777).toBe(0o600);
});
