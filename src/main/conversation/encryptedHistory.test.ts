/*
 * Tests the encrypted history on real files in a temporary folder. The tests open it through a
 * helper that remembers each handle for closing, and some then change the files directly to see
 * what the next opening makes of them. They cover secrecy on disk, moved rows, foreign versions,
 * reset, deletion and a disk that dies at each step in turn. Errors reported late are collected in
 * a shared list, which has to be empty after every test.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MemorySecrets } from '../../shell/memory/secrets.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import {
  deleteEncryptedHistoryFiles,
  type EncryptedHistoryGiven,
  type EncryptedHistoryHandle,
  hasEncryptedHistoryFiles,
  measureEncryptedHistoryBytes,
  openEncryptedHistory,
  resetEncryptedHistory,
} from './encryptedHistory.ts';
import { companionLine, turn } from './sampleTurns.fixture.ts';

let options: EncryptedHistoryGiven;
let opened: EncryptedHistoryHandle[];
const late: unknown[] = [];
beforeEach(() => {
  const directory = join(temporaryFolder(), 'chat');
  options = {
    directory,
    storage: new MemorySecrets(),
    now: () => 1700,
    onLateFailure: (error) => late.push(error),
  };
  opened = [];
});
afterEach(() => {
  // Some tests have closed their repository already, so close has to bear a second call.
  for (const { repository } of opened) repository.close();
  // Checked after closing, so that errors from the closing count too. The splice empties the list
  // even if the check fails, which keeps one test's errors out of the next.
  expect(late.splice(0)).toEqual([]);
});

const path = (name = 'conversations.sqlite3') => join(options.directory, name);
const activeKey = () => JSON.parse(readFileSync(path('keyring.json'), 'utf8')).activeKeyId;

/**
 * A test that closes the history and calls this again gets a new handle on the same files.
 */
async function open() {
  const history = await openEncryptedHistory(options);
  opened.push(history);
  return history.repository;
}

/** Changes the closed database behind the back of the repository. */
function tamper(sql: string) {
  const database = new DatabaseSync(path());
  database.exec(sql);
  database.close();
}

test('nothing that was said can be read in the files, and nobody else may open them', async () => {
  // Mixes Chinese and ASCII characters, so that the search below can look for both kinds.
  const marker = '绒绒团的秘密 marker-7f3a';
  const repository = await open();
  const first = turn('c', 1, 100, { newConversation: { title: marker, createdAt: 100 } });
  first.user.content = marker;
  first.user.sourceContext = { ...companionLine, text: marker };
  repository.appendTurn(first);
  repository.updateAssistantMessage({ messageId: 'c.a1', content: marker, status: 'complete', updatedAt: 101 });
  expect(repository.getMessages({ conversationId: 'c' }).items.map(({ content }) => content)).toEqual([marker, marker]);
  // Listed before closing, because SQLite normally removes the -shm and -wal files when the last
  // connection closes.
  const whileOpen = readdirSync(options.directory);
  expect(whileOpen.sort()).toEqual([
    'conversations.sqlite3',
    'conversations.sqlite3-shm',
    'conversations.sqlite3-wal',
    'keyring.json',
  ]);
  for (const name of whileOpen) {
    // The mask drops the file type bits; 0o600 leaves reading and writing to the owner alone.
    expect(statSync(path(name)).mode & 0o777).toBe(0o600);
    const file = readFileSync(path(name));
    // SQLite can store text as UTF-8 or UTF-16, so the words are sought in both forms.
    for (const encoding of ['utf8', 'utf16le'] as const) {
      for (const word of ['marker-7f3a', '秘密']) expect(file.includes(Buffer.from(word, encoding))).toBe(false);
    }
  }
});

test('the sealed bytes of a deleted conversation are gone from the disk', async () => {
  const repository = await open();
  repository.appendTurn(turn('c', 1, 100));
  repository.appendTurn(turn('d', 1, 100));
  const reader = new DatabaseSync(path(), { readOnly: true });
  // The ivs are stored as they are, so their bytes show whether a row is still somewhere in the
  // files.
  const sealed = reader.prepare("SELECT content_iv FROM messages WHERE conversation_id = 'c'").all();
  reader.close();
  const isOnDisk = () =>
    readdirSync(options.directory).some((name) => {
      const file = readFileSync(path(name));
      return sealed.some(({ content_iv }) => file.includes(Buffer.from(content_iv as Uint8Array)));
    });
  // Proves that the search finds the bytes at all; without it the check after the deletion could
  // pass for nothing.
  expect(isOnDisk()).toBe(true);
  repository.deleteConversation('c');
  // The database is still open here, so the bytes must be gone from the write-ahead log as well.
  expect(isOnDisk()).toBe(false);
});

test('a row in the place of another does not open, and a damaged one hides none of its neighbours', async () => {
  const repository = await open();
  for (const id of ['c', 'd']) {
    const first = turn(id, 1, 100);
    first.user.sourceContext = companionLine;
    repository.appendTurn(first);
  }
  repository.close();
  // For 'title' this gives title_cipher, title_iv, title_tag. All three move together, so the
  // moved value is complete and only its place is wrong.
  const sealed = (name: string) => ['cipher', 'iv', 'tag'].map((part) => `${name}_${part}`).join(', ');
  const move = (table: string, name: string, key: string, from: string, to: string) =>
    tamper(`UPDATE ${table} SET (${sealed(name)}) = (SELECT ${sealed(name)} FROM ${table} WHERE ${key} = '${from}')
      WHERE ${key} = '${to}'`);
  // Afterwards d has the title and question of c, and c has the source context of d.
  move('conversations', 'title', 'id', 'c', 'd');
  move('messages', 'content', 'id', 'c.q1', 'd.q1');
  move('proactive_message_contexts', 'snapshot', 'user_message_id', 'd.q1', 'c.q1');

  const again = await open();
  const titles = again.listConversations().items.map(({ title, titleUnreadable }) => [title, titleUnreadable]);
  expect(titles).toEqual([
    [null, true],
    ['About c', false],
  ]);
  // The order is question and reply of c, then question and reply of d. The question of c keeps
  // its text and loses its context; with d it is the other way round.
  const messages = ['c', 'd'].flatMap((conversationId) => again.getMessages({ conversationId }).items);
  expect(messages.map((message) => [message.content, message.sourceContext?.text])).toEqual([
    ['Question 1', undefined],
    ['', undefined],
    [null, companionLine.text],
    ['', undefined],
  ]);
  expect(messages.map((message) => message.contentUnreadable || message.sourceContextUnreadable)).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

test('a turn from before the last one is refused', async () => {
  const repository = await open();
  repository.appendTurn(turn('c', 1, 100));
  // The second turn has the time 99, one less than the first.
  expect(() => repository.appendTurn(turn('c', 2, 99))).toThrow('invalid-input');
});

test('a database of another version, or one that is none, stays as it is', async () => {
  (await open()).close();
  // One above the version that the schema supports.
  tamper('PRAGMA user_version = 2');
  // Compared byte by byte below, to show that the refused opening wrote nothing into the database
  // file.
  const before = readFileSync(path());
  await expect(open()).rejects.toMatchObject({ code: 'unsupported-schema' });
  expect(readFileSync(path()).equals(before)).toBe(true);
  // 67 characters times 20 make 1340 bytes, more than the 100 of a SQLite header, so the file is
  // not refused merely for being short.
  writeFileSync(path(), 'no database at all, but a text that is long enough to look like one'.repeat(20));
  await expect(open()).rejects.toMatchObject({ code: 'storage-failed' });
});

test('a reset leaves an empty history under a new key, a deletion only what is not ours', async () => {
  (await open()).appendTurn(turn('c', 1, 100));
  // Taken off the list and closed, because a reset must not run while the old history is in use.
  opened.pop()?.repository.close();
  const before = activeKey();
  expect(measureEncryptedHistoryBytes(options.directory)).toBeGreaterThan(10_000);
  const history = await resetEncryptedHistory(options);
  expect(history.repository.listConversations().items).toEqual([]);
  expect(activeKey()).not.toBe(before);
  history.repository.close();
  writeFileSync(path('letter.txt'), 'mine');
  // The name marks this file as part of the history, so the deletion takes it, while letter.txt
  // stays.
  writeFileSync(path('keyring.corrupt-1700-2.json'), '');
  deleteEncryptedHistoryFiles(options);
  expect(readdirSync(options.directory)).toEqual(['letter.txt']);
  expect(hasEncryptedHistoryFiles(options.directory)).toBe(false);
  // A folder that does not exist counts as one without files and raises no error.
  expect(hasEncryptedHistoryFiles(path('nowhere'))).toBe(false);
});

test('killed between any two steps of a beginning or a new beginning, the history opens again', async () => {
  // Late errors are expected while the disk is dying and would otherwise fail the check in
  // afterEach.
  const quiet = { ...options, onLateFailure: () => {} };
  for (const isReset of [false, true]) {
    let kills = 0;
    // Each round lets the disk die at a later point. The loop ends with the first round that the
    // disk survives.
    for (let isKilled = true; isKilled; kills++) {
      // Every round starts from an empty folder, so nothing left by the previous kill can help or
      // disturb it.
      rmSync(options.directory, { recursive: true, force: true });
      if (isReset) {
        const { repository } = await openEncryptedHistory(options);
        repository.appendTurn(turn('c', 1, 100));
        repository.close();
      }
      const disk = new MortalDisk(kills);
      const begin = isReset ? resetEncryptedHistory : openEncryptedHistory;
      // Both outcomes are accepted, as only the next opening on a sound disk matters.
      await begin({ ...quiet, disk }).then(
        ({ repository }) => repository.close(),
        () => {},
      );
      isKilled = disk.isDead;
      const { repository } = await openEncryptedHistory(options);
      const left = repository.listConversations().items.map(({ title }) => title);
      // An empty list joins to ''. After a killed reset the old conversation may still be there or
      // be gone.
      expect(['', 'About c']).toContain(left.join());
      repository.appendTurn(turn('d', 1, 100));
      repository.close();
    }
    // Guards against a loop that ends early because the disk hardly ever got to die.
    expect(kills).toBeGreaterThan(10);
  }
});
