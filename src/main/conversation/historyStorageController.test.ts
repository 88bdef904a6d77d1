import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { ChatHistoryMode } from '../../shared/values.ts';
import { MemorySecrets } from '../../shell/memory/secrets.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import type { ConversationRuntimeBundle } from './conversationAdapter.ts';
import { createConversationRuntime } from './conversationRuntime.ts';
import { TemporaryConversations } from './temporaryConversations.ts';

/** A user's computer: what lies in its folders survives a restart of the chat. */
class Computer {
  readonly userDataDirectory = temporaryFolder();
  readonly storage = new MemorySecrets();
  readonly clock = new ManualClock(1_000_000);
  readonly failures: string[] = [];
  mode: ChatHistoryMode = 'unasked';
  /** The settings cannot be written. */
  isConfigLocked = false;
  /** Lives until the application ends. */
  temporary = new TemporaryConversations();
  chat!: ConversationRuntimeBundle;

  async start(): Promise<void> {
    this.chat = await createConversationRuntime({
      userDataDirectory: this.userDataDirectory,
      storage: this.storage,
      temporary: this.temporary,
      clock: this.clock,
      getMode: () => this.mode,
      setMode: (mode) => {
        if (this.isConfigLocked) throw new Error('read-only');
        this.mode = mode;
      },
      resolveProvider: () => ({ id: 'p', format: 'openai', baseURL: 'https://p.test', model: 'm', apiKey: 'k' }),
      getLanguage: () => 'en',
      getPersona: () => 'You are a pet.',
      getPetName: () => '团子',
      stream: async (request, onDelta) => onDelta(`You said: ${request.messages.at(-1)?.content}`),
      recordUserChat: () => {},
      peekProactivePrompt: () => null,
      consumeProactivePrompt: () => {},
      log: { logInfo: () => {}, logError: (event) => this.failures.push(event) },
    });
  }

  async restart(): Promise<void> {
    this.temporary = new TemporaryConversations();
    await this.switchOffAndOn();
  }

  async switchOffAndOn(): Promise<void> {
    this.chat.storage.shutdown();
    await this.start();
  }

  async say(text: string): Promise<void> {
    expect(await this.chat.service.send(text)).toMatchObject({ ok: true });
    await new Promise((resolve) => setImmediate(resolve));
    expect(this.chat.service.isBusy()).toBe(false);
    this.clock.advance(10);
  }

  async titles(): Promise<(string | null)[]> {
    return (await this.chat.service.listConversations()).items.map(({ title }) => title);
  }

  get status() {
    return this.chat.storage.getStatus();
  }

  file(name: string): string {
    return join(this.userDataDirectory, 'chat', name);
  }
}

let computer: Computer;
beforeEach(async () => {
  computer = new Computer();
  await computer.start();
});
afterEach(() => {
  computer.chat.storage.shutdown();
  expect(computer.failures).toEqual([]);
});

async function saveFromNowOn(importCurrentSession = false): Promise<void> {
  const result = await computer.chat.storage.setMode({ mode: 'encrypted', importCurrentSession });
  expect(result).toMatchObject({ ok: true, storage: { mode: 'encrypted', state: 'ready' } });
}

test('what was said before the user chose to save can come along, and is there after a restart', async () => {
  await computer.say('First');
  await computer.chat.service.createDraft();
  await computer.say('Second');
  const before = await computer.chat.service.getSnapshot();
  await saveFromNowOn(true);
  expect(computer.status).toMatchObject({ archiveState: 'ready', savedConversationCount: 2 });
  await computer.restart();
  expect(await computer.titles()).toEqual(['Second', 'First']);
  expect(await computer.chat.service.getSnapshot()).toMatchObject({
    activeConversationId: before.activeConversationId,
  });
});

test('a session that is not to be saved outlives a chat that is switched off, and is gone with the restart', async () => {
  expect(await computer.chat.storage.setMode({ mode: 'session' })).toMatchObject({ ok: true });
  await computer.say('Between us');
  expect(computer.status).toEqual({
    ...{ mode: 'session', state: 'session', archiveState: 'none' },
    ...{ hasSessionHistory: true, savedConversationCount: 0, savedBytes: 0 },
  });
  const { activeConversationId } = await computer.chat.service.getSnapshot();
  for (let time = 0; time < 2; time++) await computer.switchOffAndOn();
  expect(await computer.titles()).toEqual(['Between us']);
  expect(await computer.chat.service.getSnapshot()).toMatchObject({ activeConversationId });
  await computer.say('Still here?');
  expect(await computer.titles()).toEqual(['Between us']);
  await computer.restart();
  expect(await computer.titles()).toEqual([]);
});

test('a user who stops saving still sees the saved history, and can go on with it later', async () => {
  await saveFromNowOn();
  await computer.say('Saved');
  expect(await computer.chat.storage.setMode({ mode: 'session' })).toMatchObject({
    error: { code: 'HISTORY_DISABLED' },
  });
  await computer.chat.storage.disablePreservingHistory();
  await computer.restart();
  await computer.say('Not saved');
  expect(await computer.titles()).toEqual(['Not saved', 'Saved']);
  expect(computer.status).toMatchObject({ state: 'session', archiveState: 'ready', savedConversationCount: 1 });
  computer.storage.available = false;
  await saveFromNowOn(true);
  await computer.say('Saved again');
  computer.storage.available = true;
  await computer.restart();
  expect(await computer.titles()).toEqual(['Not saved', 'Saved']);
});

test('clearing leaves nothing of the old history, not even its key', async () => {
  await saveFromNowOn();
  await computer.say('Forget this');
  const activeKey = () => JSON.parse(readFileSync(computer.file('keyring.json'), 'utf8')).activeKeyId;
  const before = activeKey();
  expect(await computer.chat.storage.clearAll()).toMatchObject({
    ok: true,
    status: 'cleared',
    storage: { state: 'ready' },
  });
  expect(activeKey()).not.toBe(before);
  await computer.say('Remember this');
  await computer.restart();
  expect(await computer.titles()).toEqual(['Remember this']);
  expect(await computer.chat.storage.disableAndClear()).toMatchObject({
    status: 'disabled-and-cleared',
    storage: { mode: 'session', state: 'session', archiveState: 'none', savedBytes: 0 },
  });
});

test('a history that cannot be unlocked stays where it is', async () => {
  await saveFromNowOn();
  await computer.say('Saved');
  computer.storage.available = false;
  await computer.restart();
  expect(computer.status).toMatchObject({ state: 'locked', archiveState: 'locked', savedConversationCount: null });
  const save = () => computer.chat.storage.setMode({ mode: 'encrypted' });
  expect(await save()).toMatchObject({ error: { code: 'HISTORY_ENCRYPTION_UNAVAILABLE' } });
  expect(await computer.chat.storage.useTemporaryFallback()).toMatchObject({ error: { code: 'HISTORY_LOCKED' } });
  computer.storage.available = true;
  const keyring = readFileSync(computer.file('keyring.json'));
  writeFileSync(computer.file('keyring.json'), 'damaged');
  expect(await save()).toMatchObject({ error: { code: 'HISTORY_LOCKED' } });
  writeFileSync(computer.file('keyring.json'), keyring);
  await saveFromNowOn();
  expect(await computer.titles()).toEqual(['Saved']);
  expect(await computer.chat.storage.useTemporaryFallback()).toMatchObject({
    status: 'enabled',
    storage: { mode: 'encrypted', state: 'locked', archiveState: 'locked' },
  });
  expect(computer.failures.splice(0)).toEqual(Array(3).fill('conversation.historyUnlockFailed'));
});

test('a history that was locked at the start opens with the secret store, unless nothing is to be saved any more', async () => {
  await saveFromNowOn();
  await computer.say('Saved');
  for (const isWanted of [true, false]) {
    computer.storage.available = false;
    await computer.restart();
    await computer.chat.storage.openLate();
    expect(computer.status).toMatchObject({ state: 'locked' });
    if (!isWanted) await computer.chat.storage.disablePreservingHistory();
    computer.storage.available = true;
    await Promise.all([1, 2].map(() => computer.chat.storage.openLate()));
    await computer.say('Hello');
    expect(computer.status).toMatchObject(isWanted ? { state: 'ready' } : { state: 'session', mode: 'session' });
    expect(await computer.titles()).toEqual([isWanted ? 'Saved' : 'Hello']);
  }
  expect(computer.failures.splice(0)).toEqual(Array(2).fill('conversation.historyUnlockFailed'));
});

test('two windows that start saving at the same moment make one history with one key', async () => {
  const both = [1, 2].map(() => computer.chat.storage.setMode({ mode: 'encrypted' }));
  await Promise.resolve();
  expect(await computer.chat.service.send('Meanwhile')).toMatchObject({ error: { code: 'CHAT_BUSY' } });
  expect(await Promise.all(both)).toMatchObject([{ ok: true }, { ok: true }]);
  await computer.say('Saved');
  await computer.restart();
  expect(await computer.titles()).toEqual(['Saved']);
});

test('saving that could not be switched on is not claimed, and works the next time', async () => {
  await computer.chat.storage.setMode({ mode: 'session' });
  await computer.say('Come along');
  const save = () => computer.chat.storage.setMode({ mode: 'encrypted', importCurrentSession: true });
  computer.isConfigLocked = true;
  expect(await save()).toMatchObject({ error: { code: 'HISTORY_WRITE_FAILED' } });
  computer.isConfigLocked = false;
  const { service } = computer.chat as unknown as { service: { adoptRepository: (...args: unknown[]) => void } };
  const adopt = service.adoptRepository;
  service.adoptRepository = () => {
    throw new Error('no');
  };
  expect(await save()).toMatchObject({ error: { code: 'HISTORY_WRITE_FAILED' } });
  expect(computer.status).toMatchObject({ mode: 'session', state: 'session' });
  service.adoptRepository = adopt;
  expect(await save()).toMatchObject({ ok: true, storage: { savedConversationCount: 1 } });
  expect(await computer.titles()).toEqual(['Come along']);
  expect(computer.failures.splice(0)).toEqual(Array(2).fill('conversation.historyEnableFailed'));
});

test('an application that goes away while it waits for the secret storage leaves no half history', async () => {
  const saving = computer.chat.storage.setMode({ mode: 'encrypted' });
  await Promise.resolve();
  computer.chat.storage.shutdown();
  expect(await saving).toMatchObject({ ok: false });
  expect(computer.mode).toBe('unasked');
  expect(computer.failures.splice(0)).toEqual(['conversation.historyEnableFailed']);
  const refused = [computer.chat.storage.setMode({ mode: 'session' }), computer.chat.storage.clearAll()];
  expect(await Promise.all(refused)).toMatchObject([
    { error: { code: 'CHAT_FAILED' } },
    { error: { code: 'HISTORY_DELETE_FAILED' } },
  ]);
});
