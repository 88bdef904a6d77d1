import { expect, test } from 'vitest';
import { appTexts } from '../../shared/i18n/app.ts';
import type { DesktopWindow, MessageBoxOptions } from '../../shell/desktop.ts';
import type { ConfigStore } from '../config/configStore.ts';
import { type AnsweringFeatures, createFeatureHandles } from '../ports/handles.ts';
import { conversationCalls } from './conversationCalls.ts';
import { passedCalls } from './passedCalls.ts';

const texts = appTexts.en;
const window = {} as DesktopWindow;
const chat = { role: 'chat', window } as const;
const conversationId = 'c1';

/** A conversation center that notes what it is told, and a user who answers every dialog the same way. */
function center(user: { says: 'yes' | 'no'; saves?: string | null }) {
  const done: unknown[] = [];
  const asked: MessageBoxOptions[] = [];
  const state = { busy: false, mode: 'session', title: ' Tea ' as string | null, activeRequest: null as object | null };
  const note =
    (name: string) =>
    (...args: unknown[]) => {
      done.push([name, ...args]);
      return { ok: true, status: 'done' };
    };
  const missing = Object.assign(new Error('gone'), { code: 'not-found' });
  const conversation = {
    isBusy: () => state.busy,
    getSnapshot: () => ({ revision: 1, activeRequest: state.activeRequest }),
    getStorageStatus: () => ({ mode: state.mode }),
    getConversationTitle(id: string) {
      if (id !== conversationId) throw missing;
      return state.title;
    },
    getExportMetadata: () => ({ suggestedFileName: 'Tea.md' }),
    exportMarkdown: async (_: string, path: string) => {
      if (path === '/full') throw Object.assign(new Error(`ENOSPC: open '${path}'`), { code: 'ENOSPC' });
      done.push(path);
    },
    send: note('send'),
    deleteConversation: note('delete'),
    clearAll: note('clearAll'),
    disablePreservingHistory: note('disable'),
    disableAndClear: note('disableAndClear'),
  };
  const answering = { conversation: { answers: conversation } } as unknown as AnsweringFeatures;
  const features = createFeatureHandles(answering);
  const calls = conversationCalls({
    dialog: {
      showMessageBox: async (_, options) => {
        asked.push(options);
        return user.says === 'yes' ? 1 : 0;
      },
      showSaveDialog: async () => user.saves ?? null,
      showOpenFolderDialog: async () => null,
    },
    config: { resolveEffectiveLanguage: () => 'en' } as ConfigStore,
    features,
    log: { logInfo: () => {}, logError: (event, error, details) => done.push(event, String(error), details) },
  });
  return { calls, done, asked, state, answering, features };
}

const refused = (code: string) => ({ ok: false, error: { code } });

test('the pet speaks in the active conversation, and what reads like a reminder needs its token', async () => {
  const { calls, done, answering, features } = center({ says: 'yes' });
  const send = calls['conversation:send'];
  const refusal = refused('REMINDER_INVALID_REQUEST');
  expect(await send({ role: 'pet', window }, { text: 'hi', conversationId })).toEqual(refusal);
  expect(await send(chat, { text: 'hi', proactivePromptId: 'p' })).toEqual(refusal);
  answering.personalReminders = {
    answers: {
      interpret: () => ({ ok: false, error: { code: 'REMINDER_STORAGE_LOCKED' } }),
      authorizeChatSend: (text, owner, token) => token === `${owner}: ${text}`,
    },
  };
  const reminders = passedCalls(features);
  const interpret = reminders['reminders:interpret'];
  expect(await interpret(chat, { text: 'tea at five' })).toEqual(refused('REMINDER_STORAGE_LOCKED'));
  expect(await send(chat, { text: 'tea at five' })).toEqual(refusal);
  expect(done).toEqual([]);
  await send(chat, { text: 'tea at five', conversationId, reminderBypassToken: 'chat: tea at five' });
  expect(done.splice(0)).toEqual([['send', 'tea at five', { conversationId }]]);

  answering.personalReminders = undefined;
  const ordinary = { ok: true, interpretation: { kind: 'no_match' } };
  expect(await interpret(chat, { text: 'tea at five' })).toEqual(ordinary);
  await send(chat, { text: 'tea at five' });
  expect(done).toEqual([['send', 'tea at five', {}]]);
  expect(await reminders['reminders:discardProposal'](chat, { proposalId: 'p' })).toBe(false);
});

test('nothing is deleted without a yes', async () => {
  const no = center({ says: 'no' });
  const snapshot = { revision: 1, activeRequest: null };
  const storage = { mode: 'session' };
  const declined = { ok: true, status: 'cancelled', snapshot };
  expect(await no.calls['conversation:delete'](chat, { conversationId })).toEqual(declined);
  expect(await no.calls['conversation:clearAll'](chat)).toEqual({ ...declined, storage });
  const settings = { role: 'settings', window } as const;
  expect(await no.calls['conversation:disable'](settings)).toEqual({ ok: true, snapshot, storage });
  expect(await no.calls['conversation:disableAndClear'](settings)).toEqual({ ...declined, storage });
  no.state.mode = 'encrypted';
  await no.calls['conversation:clearAll'](chat);
  await no.calls['conversation:disableAndClear'](settings);
  expect(no.asked.map(({ title }) => title)).toEqual([
    texts.deleteConversationTitle,
    texts.clearAllHistoryTitle,
    texts.disableHistoryTitle,
    texts.clearAllHistoryTitle,
    texts.clearHistoryTitle,
    texts.disableAndClearHistoryTitle,
  ]);
  expect(no.asked[0]).toMatchObject({ message: texts.deleteConversationMessage('Tea'), cancelId: 0, defaultId: 0 });
  expect(no.done).toEqual([]);

  const yes = center({ says: 'yes' });
  yes.state.title = null;
  await yes.calls['conversation:delete'](chat, { conversationId });
  await yes.calls['conversation:clearAll'](chat);
  expect(yes.asked[0]?.message).toBe(texts.deleteConversationMessage('—'));
  expect(yes.done).toEqual([['delete', conversationId], ['clearAll']]);
});

test('a running reply protects its own conversation, and every one from a clearing', async () => {
  const { calls, state, asked } = center({ says: 'yes' });
  state.busy = true;
  state.activeRequest = { conversationId };
  const busy = refused('CHAT_BUSY');
  expect(await calls['conversation:delete'](chat, { conversationId })).toEqual(busy);
  expect(await calls['conversation:clearAll'](chat)).toEqual(busy);
  expect(await calls['conversation:disableAndClear']({ role: 'settings', window })).toEqual(busy);
  expect(await calls['conversation:delete'](chat, { conversationId: 'c2' })).toEqual(refused('CONVERSATION_NOT_FOUND'));
  expect(asked).toEqual([]);
});

test.each([
  ['no', '/desk/tea.md', { ok: true, status: 'cancelled' }, []],
  ['yes', null, { ok: true, status: 'cancelled' }, []],
  ['yes', '/desk/tea.md', { ok: true, status: 'exported' }, ['/desk/tea.md']],
  [
    'yes',
    '/full',
    refused('HISTORY_EXPORT_FAILED'),
    ['conversation.exportFailed', 'Error: HISTORY_EXPORT_FAILED', { code: 'ENOSPC' }],
  ],
] as const)('an export with the answers %s and %s', async (says, saves, answer, written) => {
  const { calls, done } = center({ says, saves });
  expect(await calls['conversation:exportMarkdown'](chat, { conversationId })).toEqual(answer);
  expect(done).toEqual(written);
});
