import { z } from 'zod';
import { desktopArchiveErrorCodes } from '../../../shared/errors.ts';
import type { DesktopArchiveResult } from '../../../shared/petWindow.ts';
import type { RestScreenState } from '../../../shared/restScreen.ts';
import { checks, count } from './check.ts';

export const restScreenState: z.ZodType<RestScreenState> = z.enum([
  'inactive',
  'entering',
  'active',
  'suspended',
  'exiting',
]);

export const archiveResult = checks<DesktopArchiveResult>()(
  z
    .strictObject({
      folderName: z.string(),
      movedCount: count,
      renamedCount: count,
      failedCount: count,
      errorCode: z.enum(desktopArchiveErrorCodes).optional(),
    })
    .refine(({ movedCount, renamedCount }) => renamedCount <= movedCount)
    .refine(({ failedCount, errorCode }) => (failedCount === 0) === (errorCode === undefined)),
);
