/**
 * Checks of what features answer. A plugin stands between a feature and its callers, so each answer is checked to be
 * exactly of its type.
 */

import { isAbsolute } from 'node:path';
import { z } from 'zod';
import { maxChatTextChars } from '../../../shared/conversation.ts';
import { appErrorCodes } from '../../../shared/errors.ts';

/** Merges intersections and mapped types into one plain type, so that `Same` compares only the fields. */
type Flat<Value> = Value extends object ? { [Key in keyof Value]: Flat<Value[Key]> } : Value;
type Same<One, Two> =
  (<Any>() => Any extends Flat<One> ? 1 : 2) extends <Any>() => Any extends Flat<Two> ? 1 : 2 ? true : false;

/** A check for exactly this record: a field too few or too many, or one that is optional only here, does not compile. */
export const checks =
  <Record>() =>
  <Schema extends z.ZodType>(schema: Same<z.output<Schema>, Record> extends true ? Schema : never) =>
    schema as z.ZodType<Record>;

export const count = z.int().min(0);
export const time = z.iso.datetime({ offset: true });
export const ok = z.literal(true);

export const errorPayload = z.strictObject({
  code: z.enum(appErrorCodes),
  params: z.record(z.string(), z.union([z.string(), z.number()])).optional(),
  detail: z.string().max(4096).optional(),
});
export const failure = z.strictObject({ ok: z.literal(false), error: errorPayload });

export const longText = z.string().max(maxChatTextChars);

export const revision = z.int().min(1);
export const absolutePath = z.string().max(4096).refine(isAbsolute);
