import type { ApplicationRuntimeErrorCode } from '../../shared/applicationRuntime.ts';
import { errorCodeOf } from '../base/codedError.ts';
import { ToolError } from '../base/outsideTools.ts';

/** Its message is a fixed sentence, which names no path and nothing of the user's: the log may have it. */
export class AdapterError extends Error {
  /** What the user can mend. */
  readonly code: ApplicationRuntimeErrorCode | undefined;

  constructor(message: string, { code, cause }: { code?: ApplicationRuntimeErrorCode; cause?: unknown } = {}) {
    super(message, { cause });
    this.code = code;
  }
}

const systemCauses: Readonly<Record<string, ApplicationRuntimeErrorCode>> = {
  ENOSPC: 'DISK_FULL',
  EACCES: 'NO_PERMISSION',
  EPERM: 'NO_PERMISSION',
  EROFS: 'NO_PERMISSION',
};

/** What the user can mend about a failed action, if anything. */
export const mendableCauseOf = (error: unknown): ApplicationRuntimeErrorCode | undefined =>
  error instanceof AdapterError ? error.code : systemCauses[errorCodeOf(error) ?? ''];

/** What the log may know of a failed action. */
export const loggedReasonOf = (error: unknown): string | null =>
  error instanceof AdapterError || error instanceof ToolError ? error.message : errorCodeOf(error);
