/**
 * Chats, deletes, clears and changes the history mode without end, until the process is killed. Each start first checks
 * that everything is there that the last run had stored, and reports what is missing on standard error.
 *
 * node test/plug/chatter.ts <folder> <seed>
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writePrivateFile } from '../../src/main/base/privateFile.ts';
import { createConversationRuntime } from '../../src/main/conversation/conversationRuntime.ts';
import type { StreamChat } from '../../src/main/conversation/providerStream.ts';
import type { ChatHistoryMode } from '../../src/shared/values.ts';
import { MemorySecrets } from '../../src/shell/memory/secrets.ts';

const [folder = '', seed = '1'] = process.argv.slice(2);
const modeFile = join(folder, 'mode');
const diaryFile = join(folder, 'diary');
const readIfThere = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : '');

/** A line of the diary, which records what is certainly stored. Each is written before the next step begins. */
type Note =
  | { stored: string; messages: number; chars: number }
  | { deleting: string }
  /** Written before the history is cleared: from here on it may be gone. */
  | { losing: true }
  /** From here on the history is saved again. */
  | { saving: true };
const note = (line: Note) => appendFileSync(diaryFile, `${JSON.stringify(line)}\n`);

let state = Number(seed);
const random = (below: number) => {
  state = (state * 48_271) % 2_147_483_647;
  return state % below;
};

/** Every reply is a beginning of this text, so that an incomplete one can be checked too. */
const tale = Array.from({ length: 3_000 }, (_, index) => `${index}绒🌱`).join(' ');
const stream: StreamChat = async ({ signal }, onDelta) => {
  const length = 500 + random(12_000);
  for (let start = 0; start < length; start += 700) {
    await new Promise((resolve) => setImmediate(resolve));
    signal.throwIfAborted();
    onDelta(tale.slice(start, Math.min(length, start + 700)));
  }
};

const problems: unknown[] = [];
const { service, storage } = await createConversationRuntime({
  userDataDirectory: folder,
  storage: new MemorySecrets(new Uint8Array(32)),
  getMode: () => (readIfThere(modeFile) || 'unasked') as ChatHistoryMode,
  setMode: (mode) => writePrivateFile(modeFile, mode),
  resolveProvider: () => ({ id: 'p', format: 'openai', baseURL: 'https://p.test', model: 'm', apiKey: 'k' }),
  getLanguage: () => 'zh',
  getPersona: () => 'You are a pet.',
  getPetName: () => '团子',
  stream,
  recordUserChat: () => {},
  peekProactivePrompt: () => null,
  consumeProactivePrompt: () => {},
  log: { logInfo: () => {}, logError: (event, error) => problems.push([event, String(error)]) },
});

const lastReply = async (conversationId: string) => {
  const { items } = await service.getMessages({ conversationId });
  return { messages: items.at(-1)?.ordinal ?? 0, reply: items.at(-1) };
};

async function checkDiary(): Promise<void> {
  const stored = new Map<string, { messages: number; chars: number }>();
  let isSaved = false;
  let deleting: string | undefined;
  for (const line of readIfThere(diaryFile).split('\n').filter(Boolean)) {
    const entry: Note = JSON.parse(line);
    if ('stored' in entry) stored.set(entry.stored, entry);
    else if ('deleting' in entry) {
      deleting = entry.deleting;
      stored.delete(deleting);
    } else {
      isSaved = 'saving' in entry;
      if (!isSaved) stored.clear();
    }
  }
  const { mode, state: found } = storage.getStatus();
  if (mode === 'encrypted' && found !== 'ready') problems.push(`the history is ${found}`);
  if (!isSaved) return;
  if (mode !== 'encrypted') problems.push(`the mode is ${mode}`);
  for (const [id, { messages, chars }] of stored) {
    const seen = await lastReply(id).catch((error: unknown) => ({ messages: 0, reply: undefined, error }));
    const { content = null, status } = seen.reply ?? {};
    const isWhole =
      content !== null && content.length >= (seen.messages > messages ? 0 : chars) && tale.startsWith(content);
    if (seen.messages < messages || !isWhole)
      problems.push(['lost', id, { messages, chars }, seen.messages, content?.length]);
    if (status === 'pending' || status === 'streaming') problems.push(['still', status]);
  }
}

await checkDiary();
if (problems.length > 0) {
  console.error(JSON.stringify(problems));
  process.exit(3);
}
process.stdout.write('chatting\n');

const idle = async () => {
  while (service.isBusy()) await new Promise((resolve) => setImmediate(resolve));
};
const isSaving = () => storage.getStatus().mode === 'encrypted';
service.subscribe((event) => {
  if (event.type !== 'request-chunk' || !isSaving()) return;
  const id = (service.getSnapshot() as { activeConversationId: string }).activeConversationId;
  void lastReply(id).then(({ messages, reply }) => note({ stored: id, messages, chars: reply?.content?.length ?? 0 }));
});

for (;;) {
  const step = random(20);
  if (!isSaving()) {
    await service.send('Before saving');
    await idle();
    await storage.setMode({ mode: 'encrypted', importCurrentSession: step % 2 === 0 });
    note({ saving: true });
  } else if (step < 12) {
    if (step < 4) await service.createDraft();
    const sent = await service.send(`Tell me a tale ${step}`);
    if (step === 11 && sent.ok) await service.cancel(sent.requestId);
    await idle();
  } else if (step < 17) {
    const { items } = await service.listConversations();
    const victim = items[random(Math.max(1, items.length))];
    if (victim) {
      note({ deleting: victim.id });
      await service.deleteConversation(victim.id);
    }
  } else if (step < 19) {
    note({ losing: true });
    await storage.clearAll();
    note({ saving: true });
  } else {
    note({ losing: true });
    await storage.disableAndClear();
  }
}
