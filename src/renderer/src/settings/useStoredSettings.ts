/*
 * Keeps a local copy of the stored settings and of the history storage status, both asked for
 * through settingsApi. The settings are read on mount and whenever reloadSettings is called. The
 * storage status follows each settings read, is asked for again on the listed conversation events,
 * and is retried while the request fails. change and changeConfig edit the local copy only and
 * send nothing to main.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { ProviderPreset, PublicConfig } from '../../../shared/config.ts';
import type { ConversationEvent, HistoryStorageStatus } from '../../../shared/conversation.ts';
import { settingsApi } from './settingsApi.ts';

export interface StoredSettings {
  config: PublicConfig;
  presets: readonly ProviderPreset[];
  opensAtLogin: boolean;
  /** What stands in the two fields that are saved with a button. */
  petNameText: string;
  archiveFolderText: string;
}

const storageEvents: readonly ConversationEvent['type'][] = [
  'request-started',
  'request-completed',
  'request-cancelled',
  'request-failed',
  'history-changed',
  'mode-changed',
];

const askAgainMs = 1000;

/** What main has stored, as the window saw it last. */
export function useStoredSettings() {
  const [stored, setStored] = useState<StoredSettings | null>(null);
  const [storage, setStorage] = useState<HistoryStorageStatus | null>(null);
  const storageRequests = useRef(0);

  const reloadStorageStatus = useCallback(async () => {
    // Numbers the requests so that a late answer cannot replace a newer one: with requests 1 and 2
    // running, the answer to 1 finds the counter at 2 and is dropped.
    const request = ++storageRequests.current;
    const isNewest = () => request === storageRequests.current;
    // Free chat comes last at the start, and may wait until the user has unlocked the keyring.
    const status = await settingsApi.getConversationStorageStatus().catch(() => null);
    if (!isNewest()) return;
    setStorage(status);
    // The number is checked again when the timer fires, so a newer request ends this chain of
    // retries.
    if (!status) setTimeout(() => isNewest() && void reloadStorageStatus(), askAgainMs);
  }, []);

  const reloadSettings = useCallback(async () => {
    const [config, presets, opensAtLogin] = await Promise.all([
      settingsApi.getConfig(),
      settingsApi.getPresets(),
      settingsApi.getAutoLaunch(),
    ]);
    const { petName, desktopArchiveFolderName } = config;
    // Replaces the whole copy, so text typed in the two fields but not saved is lost on a reload.
    setStored({ config, presets, opensAtLogin, petNameText: petName, archiveFolderText: desktopArchiveFolderName });
    await reloadStorageStatus();
  }, [reloadStorageStatus]);

  useEffect(() => {
    void reloadSettings();
  }, [reloadSettings]);

  useEffect(() => {
    const off = settingsApi.onConversationEvent(({ type }) => {
      if (storageEvents.includes(type)) void reloadStorageStatus();
    });
    return () => {
      // Outdates the pending status request or retry, so that it neither sets the state nor asks
      // again after the unmount.
      storageRequests.current += 1;
      off();
    };
  }, [reloadStorageStatus]);

  const change = useCallback((part: Partial<StoredSettings>) => {
    // Before the first load there is nothing to merge into, so the change is dropped and the state
    // stays null.
    setStored((now) => now && { ...now, ...part });
  }, []);
  const changeConfig = useCallback((part: Partial<PublicConfig>) => {
    setStored((now) => now && { ...now, config: { ...now.config, ...part } });
  }, []);

  return { stored, storage, reloadSettings, change, changeConfig };
}
