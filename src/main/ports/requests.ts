/** Turns the arguments of an operation into the request of a plugin, and back. Both ways go through the same checks. */

import { z } from 'zod';
import { channels } from '../../shared/channels/table.ts';
import type { Operation } from './row.ts';

type Checks = Readonly<Record<string, z.ZodType>>;
type Held = Readonly<Record<string, unknown>>;

/** Key of an argument whose fields are spread into the request itself. It is always the last argument. */
const allOthers = '...';

/** The checks of an operation's arguments, by their names in the request and in the order of the arguments. */
export function checksOf({ call, takes = ['input'], holds }: Operation): Checks {
  if (holds || !call) return holds ?? {};
  const row: { roles: readonly string[]; takes?: readonly z.ZodType[] } = channels[call];
  const [input] = row.takes ?? [];
  if (!input) return {};
  const checkOf = (name: string): z.ZodType => {
    if (name === 'owner') return z.enum(row.roles);
    return name === 'input' ? input : (input as z.ZodObject<Record<string, z.ZodType>>).shape[name]!;
  };
  return Object.fromEntries(takes.map((name) => [name, checkOf(name)]));
}

/** Makes the request. Throws when an argument fails its check. */
export function holdArguments(
  { refusal }: Pick<Operation, 'refusal'>,
  checks: Checks,
  given: readonly unknown[],
): Record<string, unknown> {
  const held = Object.entries(checks).map(([name, check], index) => {
    const isAll = name === allOthers;
    const { data, error } = check.safeParse(isAll ? (given[index] ?? {}) : given[index]);
    if (error) throw new TypeError(refusal ?? error.issues[0]?.message, { cause: error });
    if (isAll) return data as Held;
    return data === undefined ? {} : { [name]: data };
  });
  return Object.assign({}, ...held);
}

/** Reads the arguments out of a request. Undefined when a field is missing, wrong or unknown. */
export function readArguments(checks: Checks, held: Held): unknown[] | undefined {
  const others = { ...held };
  const given: unknown[] = [];
  for (const [name, check] of Object.entries(checks)) {
    const { success, data } = check.safeParse(name === allOthers ? others : others[name]);
    if (!success) return undefined;
    given.push(data);
    if (name === allOthers) return given;
    delete others[name];
  }
  return Object.keys(others).length > 0 ? undefined : given;
}

/** Replaces the paths of lent files, in the field `from`, by grant ids in the field `to`, or the other way round. */
export function exchangeFiles(held: Held, from: string, to: string, exchange: (file: string) => unknown) {
  const { [from]: files, ...others } = held;
  return { ...others, [to]: Array.isArray(files) ? files.map(exchange) : exchange(files as string) };
}
