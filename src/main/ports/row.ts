/** The columns of the table of operations, and the types that come out of them. */

import type { z } from 'zod';
import type { AnswerOf, ArgumentsOf, PayloadOf, PushChannel, RolesOf } from '../../shared/channels/calls.ts';
import type { Carries, RequestRow } from '../../shared/channels/row.ts';
import type { Channels } from '../../shared/channels/table.ts';
import type { Off } from '../../shared/emitter.ts';
import type { PluginPermission } from '../../shared/plugins.ts';

export type Awaitable<Value> = Value | Promise<Value>;

// biome-ignore lint/suspicious/noExplicitAny: stands for every method, whatever it takes
export type Method = (...given: any[]) => unknown;

type RequestChannel = {
  [Name in keyof Channels]: Channels[Name] extends RequestRow ? Name : never;
}[keyof Channels];

/** A file that the user has chosen. The plugin never learns its path: it gets a grant that serves once. */
export interface LentFile {
  /** The argument that names it, or a list of such files. */
  readonly path: string;
  /** Where the request of the plugin has the grant instead. */
  readonly grant: string;
  readonly mode: 'read' | 'write';
  readonly maxBytes: number;
}

/** The columns for features whose way leads through their plugin. */
interface PluginColumns {
  /**
   * Its name in the requests of the plugin. Without `asks` and `sets`, the
   * feature is asked directly.
   */
  readonly asks?: string;
  /** It changes a setting of the feature, for which plugins have a call of its own. */
  readonly sets?: boolean;
  /**
   * What the request holds, in the order of the arguments. The fields of '...' stand in the request itself. Without
   * this column it holds what the operation takes out of its call.
   */
  readonly holds?: Readonly<Record<string, z.ZodType>>;
  /** What is said to those whose arguments are wrong, instead of what the checks say. */
  readonly refusal?: string;
  /** What the plugin must be permitted, beyond what its family needs for every request. */
  readonly needs?: readonly PluginPermission[];
  readonly lends?: LentFile;
  /** The answer cannot wait, so this goes directly. The plugin may ask the same by its request. */
  readonly atOnce?: boolean;
  /** It only looks: the plugin can be switched off meanwhile. */
  readonly looks?: boolean;
  /** It is part of switching the plugin off, so nothing holds it up. */
  readonly ends?: boolean;
  /** It reaches the feature also while that does not run. */
  readonly always?: boolean;
  /** Whether an answer is one to this request. */
  // biome-ignore lint/suspicious/noExplicitAny: both have passed their checks
  readonly fits?: (answer: any, request: any) => boolean;
}

/** What a plugin gets is checked. Without a check there is nothing to get. */
// biome-ignore lint/suspicious/noConfusingVoidType: the answer of a method that has none
type Answered<Answer> = [Answer] extends [void]
  ? PluginColumns & { answers?: undefined }
  : (PluginColumns & { asks?: undefined; answers?: undefined }) | (PluginColumns & { answers: z.ZodType<Answer> });

export interface Operation<Signature extends Method = Method> extends PluginColumns {
  readonly signature?: Carries<Signature>;
  /** The call of the pages that comes here as it is. */
  readonly call?: RequestChannel;
  /**
   * What the operation takes out of that call, in its order: fields of the
   * record that the page sent, 'input' for all of it, 'owner' for the kind of
   * window that called. Without this column it takes the arguments of the call.
   */
  readonly takes?: readonly string[];
  /** What callers get while the feature is not there. Without this column they are told that it is unavailable. */
  readonly missing?: Awaited<ReturnType<Signature>>;
  /** The push that tells the pages what the listeners of this operation hear. */
  readonly push?: PushChannel;
  /** The check of what a plugin gets. */
  readonly answers?: z.ZodType;
  /**
   * The check of what the listeners hear of a feature that has a plugin. Without
   * it they hear whether the feature can be reached.
   */
  readonly hears?: z.ZodType;
  /** What they hear when the plugin goes or comes. */
  readonly whenSwitched?: unknown;
}

type MethodOf<Row> = Row extends Operation<infer Signature extends Method> ? Signature : never;
export type MethodsOf<Rows> = { [Name in keyof Rows]: MethodOf<Rows[Name]> };

type Input<Call extends RequestChannel> = ArgumentsOf<Channels[Call]>[0];
type Name<Call extends RequestChannel> = 'input' | 'owner' | (keyof Input<Call> & string);
type Taken<Call extends RequestChannel, Wanted> = Wanted extends 'input'
  ? Input<Call>
  : Wanted extends 'owner'
    ? RolesOf<Channels[Call]>
    : Wanted extends keyof Input<Call>
      ? Input<Call>[Wanted]
      : never;
/** What a page may leave out, others may leave out too. */
type Arguments<Schemas> = Schemas extends readonly [infer First extends z.ZodType, ...infer Rest]
  ? undefined extends z.input<First>
    ? [given?: z.output<First>, ...rest: Arguments<Rest>]
    : [given: z.output<First>, ...rest: Arguments<Rest>]
  : [];
type Given<Call extends RequestChannel, Names> = Names extends readonly unknown[]
  ? { -readonly [Index in keyof Names]: Taken<Call, Names[Index]> }
  : Channels[Call] extends { takes: infer Schemas }
    ? Arguments<Schemas>
    : [];

/** An operation that a call of the pages leads to, with its arguments and its answer. */
export const passes = <Call extends RequestChannel, const Names extends readonly Name<Call>[] | undefined = undefined>(
  call: Call,
  columns: { takes?: Names; missing?: AnswerOf<Channels[Call]> } & Answered<AnswerOf<Channels[Call]>> = {},
) =>
  ({ call, ...columns }) as Operation<(...given: Given<Call, Names>) => Awaitable<AnswerOf<Channels[Call]>>> & {
    call: Call;
  };

/** An operation with a signature of its own. */
export const own = <Signature extends Method>(
  columns: Pick<Operation<Signature>, 'missing'> & Answered<Awaited<ReturnType<Signature>>> = {},
): Operation<Signature> => columns;

/** Adds a listener. The pages hear the same through a push, and `whenSwitched` as soon as the plugin goes or comes. */
export const reports = <Name extends PushChannel>(
  push: Name,
  hears?: z.ZodType<PayloadOf<Channels[Name]>>,
  whenSwitched?: PayloadOf<Channels[Name]>,
): Operation<(listener: (payload: PayloadOf<Channels[Name]>) => void) => Off> => ({
  push,
  missing: () => {},
  ...(hears && { hears, whenSwitched }),
});
