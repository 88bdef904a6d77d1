import {
  defaultRestScreenPreferences,
  type Language,
  type RestScreenPreferences,
  restSceneIds,
} from '../../../shared/values.ts';
import { normalizeRestScreenPreferences } from './scenes.ts';

export interface RestScreenView {
  /** True on the display that the user was looking at. Only there are the characters and the exit button. */
  host: boolean;
  hasShortcut: boolean;
  language: Language;
  sessionStartedAt: number;
  preferences: RestScreenPreferences;
}

/** Parses the parameters that main puts into this window's URL. */
export function readRestScreenQuery(search: string, now: number): RestScreenView {
  const query = new URLSearchParams(search);
  const startedAt = Number.parseFloat(query.get('sessionStartedAt') ?? '');
  const enabled = query.get('restScreenEnabledSceneIds')?.split(',') ?? [];
  return {
    host: query.get('host') === '1',
    hasShortcut: query.get('shortcut') !== '0',
    language: query.get('lang') === 'en' ? 'en' : 'zh',
    sessionStartedAt: Number.isFinite(startedAt) ? startedAt : now,
    preferences: normalizeRestScreenPreferences({
      mode: query.get('restScreenMode') === 'fixed' ? 'fixed' : 'rotate',
      fixedSceneId:
        restSceneIds.find((id) => id === query.get('restScreenFixedSceneId')) ??
        defaultRestScreenPreferences.fixedSceneId,
      enabledSceneIds: restSceneIds.filter((id) => enabled.includes(id)),
    }),
  };
}
