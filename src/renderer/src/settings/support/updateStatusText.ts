/*
 * Turns an update status into the sentence shown on the support page, in the language of the texts
 * passed in. It keeps no state, and numbers are formatted here so that the texts just insert
 * strings.
 */
import type { UpdateStatus } from '../../../../shared/config.ts';
import type { SettingsTexts } from '../texts/settingsTexts.ts';

/** Empty while there is nothing to report. */
export function updateStatusText(status: UpdateStatus, texts: SettingsTexts['support']): string {
  switch (status.state) {
    case 'checking':
      return texts.updateChecking;
    case 'available':
      return texts.updateAvailable(status.version);
    case 'not-available':
      return texts.updateNotAvailable;
    case 'downloading':
      return texts.updateDownloading(
        String(Math.round(status.percent)),
        formatMegabytes(status.transferred),
        formatMegabytes(status.total),
      );
    case 'downloaded':
      return texts.updateDownloaded(status.version);
    case 'error':
      return texts.updateError(status.message);
    // Covers 'idle', which the support page uses before a status is known.
    default:
      return '';
  }
}

/**
 * Counts 1024 × 1024 bytes as one megabyte and keeps one decimal: 1572864 becomes "1.5MB", 0
 * becomes "0.0MB".
 */
export const formatMegabytes = (bytes: number): string => `${(bytes / 1024 ** 2).toFixed(1)}MB`;
