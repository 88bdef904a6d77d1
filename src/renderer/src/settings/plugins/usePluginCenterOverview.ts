/*
 * Keeps a window's copy of the plugin overview together with the flags for work in progress. Data
 * arrives in three ways: as the answer to `reload`, as a push through `settingsApi`, and inside
 * the result of a host retry or a plugin switch. The last two go through `acceptOverview`. A
 * shared counter tells which data is newest, so the answer to an older request cannot replace
 * something that came after it.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { PluginActionResult, PluginCenterOverview } from '../../../../shared/plugins.ts';
import { settingsApi } from '../settingsApi.ts';

export interface PluginCenter {
  overview: PluginCenterOverview | null;
  loadFailed: boolean;
  retryingHost: boolean;
  /** The plugin that is being switched on or off. */
  changingPluginId: string | null;
  reload: () => Promise<void>;
  acceptOverview: (overview: PluginCenterOverview) => void;
  retryHost: () => Promise<PluginActionResult>;
  setPluginEnabled: (pluginId: string, enabled: boolean) => Promise<PluginActionResult>;
}

/** The plugins as the whole window sees them. Whatever arrives replaces the overview as a whole. */
export function usePluginCenterOverview(): PluginCenter {
  const [overview, setOverview] = useState<PluginCenterOverview | null>(null);
  const [loadFailed, setLoadFailed] = useState(false);
  const [retryingHost, setRetryingHost] = useState(false);
  const [changingPluginId, setChangingPluginId] = useState<string | null>(null);
  /** Grows with everything newer; a late answer is dropped. */
  const sequence = useRef(0);

  const acceptOverview = useCallback((newest: PluginCenterOverview) => {
    // Outdates a reload in flight: if it started as 1 and this makes the counter 2, its answer is
    // dropped.
    sequence.current += 1;
    setLoadFailed(false);
    setOverview(newest);
  }, []);

  const reload = useCallback(async () => {
    const request = ++sequence.current;
    setLoadFailed(false);
    try {
      const answer = await settingsApi.getPluginCenterOverview();
      if (request === sequence.current) setOverview(answer);
    } catch {
      // The previous overview stays in place; the failure of an outdated request is ignored like
      // its answer would be.
      if (request === sequence.current) setLoadFailed(true);
    }
  }, []);

  useEffect(() => {
    void reload();
    const off = settingsApi.onPluginCenterOverview(acceptOverview);
    return () => {
      // Outdates a request still in flight, so that its answer sets no state after the cleanup.
      sequence.current += 1;
      off();
    };
  }, [reload, acceptOverview]);

  const retryHost = useCallback(async () => {
    setRetryingHost(true);
    try {
      const result = await settingsApi.retryPluginHost();
      acceptOverview(result.overview);
      return result;
    } finally {
      // Also runs after a rejection, which still reaches the caller.
      setRetryingHost(false);
    }
  }, [acceptOverview]);

  const setPluginEnabled = useCallback(
    async (pluginId: string, enabled: boolean) => {
      setChangingPluginId(pluginId);
      try {
        const result = await settingsApi.setPluginEnabled(pluginId, enabled);
        acceptOverview(result.overview);
        return result;
      } finally {
        setChangingPluginId(null);
      }
    },
    [acceptOverview],
  );

  return {
    overview,
    loadFailed,
    retryingHost,
    changingPluginId,
    reload,
    acceptOverview,
    retryHost,
    setPluginEnabled,
  };
}
