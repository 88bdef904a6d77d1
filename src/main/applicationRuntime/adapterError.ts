import type { ApplicationRuntimeErrorCode } from '../../shared/applicationRuntime.ts';
import { errorCodeOf } from '../base/codedError.ts';
import { ToolError } from '../base/outsideTools.ts';

/** Its message may be logged: it is a fixed text without paths or data of the user. */
export class AdapterError extends Error {
  /** Set when the user can solve the problem. */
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

/** Code of a problem that the user can solve, such as a full disk. */
export const mendableCauseOf = (error: unknown): ApplicationRuntimeErrorCode | undefined =>
  error instanceof AdapterError ? error.code : systemCauses[errorCodeOf(error) ?? ''];

/** Reason of a failed action for the log. Messages of other errors can contain paths. */
export const loggedReasonOf = (error: unknown): string | null =>
  error instanceof AdapterError || error instanceof ToolError ? error.message : errorCodeOf(error);
