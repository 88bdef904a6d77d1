import { AppError, type AppErrorCode } from '../../shared/errors.ts';
import type { ReminderResult } from '../../shared/reminders.ts';
import { KeyringError } from '../base/keyring.ts';
import { ReminderRepositoryError } from './store/records.ts';

const repositoryCodes: Partial<Record<string, AppErrorCode>> = {
  'not-found': 'REMINDER_NOT_FOUND',
  'revision-conflict': 'REMINDER_REVISION_CONFLICT',
  'invalid-input': 'REMINDER_INVALID_REQUEST',
};

function codeOf(error: unknown): AppErrorCode | undefined {
  if (error instanceof AppError) return error.code;
  if (error instanceof ReminderRepositoryError) return repositoryCodes[error.code];
  const isUnavailable = error instanceof KeyringError && error.reason === 'safe-storage-unavailable';
  return isUnavailable ? 'REMINDER_ENCRYPTION_UNAVAILABLE' : undefined;
}

/** Runs `act` and returns its outcome for the windows. `onUnexpected` reports an error without a code and chooses one. */
export async function reminderResult<Success>(
  act: () => Success | Promise<Success>,
  onUnexpected: (error: unknown) => AppErrorCode,
): Promise<ReminderResult<Success>> {
  try {
    return { ok: true, ...(await act()) };
  } catch (error) {
    return { ok: false, error: { code: codeOf(error) ?? onUnexpected(error) } };
  }
}
