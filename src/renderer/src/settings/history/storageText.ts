/*
 * Turns the storage status from main into the words, badge and look of the history card. `mode`
 * decides between the texts for encrypted and session storage, while `archiveState` adds what is
 * known of an archive, which can exist in session mode too.
 */
import type { HistoryStorageStatus } from '../../../../shared/conversation.ts';
import type { SettingsTexts } from '../texts/settingsTexts.ts';

type HistoryTexts = SettingsTexts['history'];

export interface StorageText {
  status: string;
  detail: string;
  stats?: string;
  badge: string;
  look: 'ready' | 'locked' | 'plain';
}

/** Describes where chats are stored. `storage` is null until main has answered. */
export function describeStorage(storage: HistoryStorageStatus | null, texts: HistoryTexts): StorageText {
  const session = { status: texts.statusSession, detail: texts.sessionDetail };
  if (!storage) return { ...session, badge: '—', look: 'plain' };

  const { mode, state, archiveState, savedConversationCount, savedBytes } = storage;
  // Either is enough: in session mode `state` can be 'session' while the archive is locked.
  const isLocked = state === 'locked' || archiveState === 'locked';
  const badge = isLocked ? texts.badgeLocked : mode === 'encrypted' ? texts.badgeEncrypted : texts.badgeSession;
  const look = isLocked ? 'locked' : state === 'ready' ? 'ready' : 'plain';
  // `as const` makes this a tuple, so it can be spread into the text functions as count and size.
  const size = [savedConversationCount?.toString() ?? texts.countUnknown, formatByteSize(savedBytes)] as const;

  if (mode === 'encrypted') {
    const isReady = state === 'ready';
    return {
      status: isReady ? texts.statusEncrypted : texts.statusLocked,
      detail: isReady ? texts.encryptedDetail : texts.archiveLockedDetail,
      stats: texts.encryptedStats(...size),
      badge,
      look,
    };
  }
  // No `stats` without an archive, so the card leaves that line out.
  if (archiveState === 'none') return { ...session, badge, look };
  const isReadable = archiveState === 'ready';
  return {
    status: isReadable ? texts.statusSession : texts.statusLocked,
    detail: `${texts.sessionDetail} ${isReadable ? texts.archiveDetail : texts.archiveLockedDetail}`,
    stats: texts.archiveStats(...size),
    badge,
    look,
  };
}

/**
 * Units change at 1024: 1023 gives '1023 B', 1024 gives '1.0 KB'. Larger sizes stay in MB.
 */
export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
