/*
 * Feeds `describeStorage` a table of storage states, from no answer yet to a locked encrypted
 * archive, and compares the English words of the card. The rows spread their changes over one
 * empty session status, so each shows just what differs.
 */
import { expect, test } from 'vitest';
import type { HistoryStorageStatus } from '../../../../shared/conversation.ts';
import { settingsTexts } from '../texts/settingsTexts.ts';
import { describeStorage } from './storageText.ts';

const { history: texts } = settingsTexts.en;
const session: HistoryStorageStatus = {
  mode: 'session',
  state: 'session',
  archiveState: 'none',
  hasSessionHistory: false,
  savedConversationCount: 0,
  savedBytes: 0,
};
/**
 * 1536 is 1.5 times 1024, hence '1.5 KB' in the rows below.
 */
const saved = { savedConversationCount: 3, savedBytes: 1536 };
/**
 * The count is null while the size is still known; 1024 ** 2 is the smallest size shown in MB.
 */
const unreadable = { savedConversationCount: null, savedBytes: 1024 ** 2 };

test('the card says where the history is and whether it can be read', () => {
  const cases: [HistoryStorageStatus | null, status: string, badge: string, stats: string | undefined][] = [
    [null, texts.statusSession, '—', undefined],
    [session, texts.statusSession, 'Session', undefined],
    [
      { ...session, ...saved, archiveState: 'ready' },
      texts.statusSession,
      'Session',
      texts.archiveStats('3', '1.5 KB'),
    ],
    [
      { ...session, ...unreadable, archiveState: 'locked' },
      texts.statusLocked,
      'Locked',
      texts.archiveStats('Count unavailable', '1.0 MB'),
    ],
    [
      { ...session, ...saved, mode: 'encrypted', state: 'ready', archiveState: 'ready' },
      texts.statusEncrypted,
      'Encrypted',
      texts.encryptedStats('3', '1.5 KB'),
    ],
    [
      { ...session, ...unreadable, mode: 'encrypted', state: 'locked', archiveState: 'locked' },
      texts.statusLocked,
      'Locked',
      texts.encryptedStats('Count unavailable', '1.0 MB'),
    ],
  ];
  for (const [storage, status, badge, stats] of cases) {
    // `toMatchObject` ignores further fields, so `detail` and `look` are not compared, and `stats`
    // only where the row gives one.
    expect(describeStorage(storage, texts)).toMatchObject({ status, badge, ...(stats && { stats }) });
  }
});
