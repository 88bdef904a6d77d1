/*
 * Builds one large encrypted history and opens it for measurements, either as a bare repository or
 * beneath the chat service. Whichever is asked for first fills the database in a fast folder and
 * copies it to a temporary one, which later openings share. What one caller appends there is
 * therefore still present for the next. Callers close what they open.
 */
import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ConversationRepository } from '../src/main/conversation/conversationRepository.ts';
import { createConversationRuntime } from '../src/main/conversation/conversationRuntime.ts';
import { openEncryptedHistory } from '../src/main/conversation/encryptedHistory.ts';
import { createStreamChat } from '../src/main/conversation/providerStream.ts';
import { MemorySecrets } from '../src/shell/memory/secrets.ts';
import { startFakeProvider } from '../test/fakes/provider.ts';

const conversations = 1_000;
const turnsEach = 50;
export const sentence = 'The little creature on the desktop tells a story about tea, rain and a very small boat. ';

/** In memory, where filling a database is quick. It is copied to the disk before anything is measured. */
export const fastFolder = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

/**
 * Shared by the filling and the later openings, because the copied database is encrypted and a new
 * store would lack its secrets.
 */
const storage = new MemorySecrets();
const onLateFailure = (error: unknown) => {
  throw error;
};
const open = (directory: string) => openEncryptedHistory({ directory, storage, now: Date.now, onLateFailure });

/** Appends a message and its reply to a conversation. Without `reply`, that stays incomplete. */
export function appendTurn(history: ConversationRepository, id: string, at: number, reply?: string): void {
  // Has to be asked before the append, which creates the conversation.
  const isNew = history.getConversation(id) === null;
  // Ids come from the conversation and the time, so the same pair must not be used twice.
  const [question, answer] = [`q-${id}-${at}`, `a-${id}-${at}`];
  history.appendTurn({
    conversationId: id,
    newConversation: isNew ? { title: `Talk ${id}`, createdAt: at } : undefined,
    user: { id: question, content: sentence, createdAt: at },
    assistant: {
      id: answer,
      requestId: `r-${answer}`,
      providerId: 'deepseek',
      model: 'deepseek-v4-flash',
      createdAt: at,
    },
  });
  if (reply) history.updateAssistantMessage({ messageId: answer, content: reply, status: 'complete', updatedAt: at });
}

async function fill(): Promise<string> {
  const fast = mkdtempSync(join(fastFolder, 'long-history-'));
  const folder = mkdtempSync(join(tmpdir(), 'long-history-'));
  // Registered before the filling, so that the folder also goes when that fails. Exit handlers
  // cannot wait, hence the synchronous removal.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  try {
    const { repository } = await open(fast);
    // Turns are the outer loop, so the conversations grow side by side and the messages of each
    // lie scattered among the others.
    for (let turn = 0; turn < turnsEach; turn++) {
      for (let conversation = 0; conversation < conversations; conversation++) {
        // Unique and rising: turn 2 of conversation 7 gets 2007.
        const at = turn * conversations + conversation;
        // Replies grow from one sentence to nine, then start again at one.
        appendTurn(repository, `conversation-${conversation}`, at, sentence.repeat(1 + (turn % 9)));
      }
    }
    // Closed before the copy, so that no open database is copied.
    repository.close();
    cpSync(fast, join(folder, 'chat'), { recursive: true });
  } finally {
    rmSync(fast, { recursive: true });
  }
  return folder;
}

let folder: Promise<string> | undefined;

/** A history of 100,000 messages in 1,000 conversations, as after years of use. Created once per run. */
export async function openLongHistory(): Promise<ConversationRepository> {
  // Keeps the promise rather than its result, so calls at the same time share one filling.
  folder ??= fill();
  return (await open(join(await folder, 'chat'))).repository;
}

/** The chat service on that history, with a fake model provider. */
export async function openLongChat() {
  folder ??= fill();
  const provider = await startFakeProvider();
  const { service, storage: history } = await createConversationRuntime({
    userDataDirectory: await folder,
    storage,
    getMode: () => 'encrypted',
    setMode: () => {},
    resolveProvider: () => ({ id: 'p', format: 'openai', baseURL: provider.url, model: 'm', apiKey: 'k' }),
    getLanguage: () => 'en',
    getPersona: () => 'You are a pet.',
    getPetName: () => 'Momo',
    stream: createStreamChat(() => ({})),
    recordUserChat: () => {},
    peekProactivePrompt: () => null,
    consumeProactivePrompt: () => {},
    log: { logInfo: () => {}, logError: (event, error) => console.error(event, error) },
  });
  return {
    service,
    /** Sends a message and waits for the end of the reply. */
    async say(text: string, reply: Iterable<string>): Promise<void> {
      provider.reply = { text: reply, pauseMs: 1 };
      const end = Promise.withResolvers<void>();
      // Subscribed before sending, so that a quick end is not missed. The first request to end
      // settles the promise, whichever it is, so calls must not overlap.
      const off = service.subscribe((event) => {
        if (event.type === 'request-completed') end.resolve();
        else if (event.type === 'request-failed') end.reject(new Error(event.error.code));
      });
      await service.send(text);
      await end.promise.finally(off);
    },
    async close(): Promise<void> {
      await history.shutdown();
      await provider.close();
    },
  };
}
