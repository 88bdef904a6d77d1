/** Validation of values from pages and files, for several features. */

import { z } from 'zod';
import { restSceneIds, restScreenModes } from './values.ts';

/** Length limits apply after trimming. An emoji counts as one character. */
export const trimmed = (minimum: number, maximum: number) => z.string().trim().min(minimum).max(maximum);

/** Any version of UUID, also future ones. */
export const uuid = z.string().regex(/^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i);

export const sha256Digest = z.string().regex(/^[0-9a-f]{64}$/);

/** Id of a conversation or message. */
export const recordId = z.string().regex(/^[A-Za-z0-9._:-]{1,64}$/);

/** Id of a pet package for other programs. */
export const petPackageId = z.string().regex(/^[a-z0-9-]{1,64}$/);

export const screenCoordinate = z.number().min(-1_000_000).max(1_000_000);

const reservedDeviceName = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\..*)?$/is;

/** A single folder name that is valid on all systems. */
export const archiveFolderName = trimmed(1, 64)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are invalid in file names
  .refine((name) => !/[/\\\u0000-\u001f]/.test(name), '必须是单层文件夹名')
  .refine((name) => name !== '.' && name !== '..', '不能是相对路径')
  .refine((name) => !/[. ]$/.test(name), '不能以句点或空格结尾')
  .refine((name) => !reservedDeviceName.test(name), '不能使用系统保留名');

/** The same rules, but untrimmed text is invalid. */
export const isSafeFileName = (name: unknown): name is string =>
  typeof name === 'string' && name.length <= 64 && archiveFolderName.safeParse(name).data === name;

export const restScreenPreferences = z.strictObject({
  mode: z.enum(restScreenModes),
  fixedSceneId: z.enum(restSceneIds),
  enabledSceneIds: z
    .array(z.enum(restSceneIds))
    .min(1)
    .max(restSceneIds.length)
    .refine((ids) => new Set(ids).size === ids.length, '场景不可重复'),
});
