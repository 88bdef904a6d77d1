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

/** A file that the user has chosen. The plugin never learns its path: it gets the id of a grant that works once. */
export interface LentFile {
  /** Name of the argument that holds the path, or a list of paths. */
  readonly path: string;
  /** Name of the field that holds the grant's id in the plugin's request. */
  readonly grant: string;
  readonly mode: 'read' | 'write';
  readonly maxBytes: number;
}

/** Columns for features that are called through their plugin. */
interface PluginColumns {
  /** Name of the operation in the plugin's requests. Without `asks` and `sets`, the feature is called directly. */
  readonly asks?: string;
  /** Changes a setting of the feature. Plugins use `writeHostConfiguration` for that, not a request. */
  readonly sets?: boolean;
  /**
   * Checks of the request's fields, in the order of the arguments. The fields of '...' are spread into the request
   * itself. Default: the checks of the page call in `call`.
   */
  readonly holds?: Readonly<Record<string, z.ZodType>>;
  /** Error message for wrong arguments, in place of the check's own. */
  readonly refusal?: string;
  /** Permissions that the plugin needs besides those of its family. */
  readonly needs?: readonly PluginPermission[];
  readonly lends?: LentFile;
  /**
   * Callers need the answer synchronously, so they get it from the feature directly. The plugin may still request it.
   */
  readonly atOnce?: boolean;
  /** Changes nothing, so the plugin can be switched off while it runs. */
  readonly looks?: boolean;
  /** Part of switching the plugin off, so it also runs while other operations are blocked. */
  readonly ends?: boolean;
  /** Reaches the feature also while its plugin is off. */
  readonly always?: boolean;
  /** Whether the answer belongs to this request. */
  // biome-ignore lint/suspicious/noExplicitAny: both have passed their checks
  readonly fits?: (answer: any, request: any) => boolean;
}

/** An operation that answers something needs the check `answers` before plugins can request it. */
// biome-ignore lint/suspicious/noConfusingVoidType: the answer of a method that has none
type Answered<Answer> = [Answer] extends [void]
  ? PluginColumns & { answers?: undefined }
  : (PluginColumns & { asks?: undefined; answers?: undefined }) | (PluginColumns & { answers: z.ZodType<Answer> });

export interface Operation<Signature extends Method = Method> extends PluginColumns {
  readonly signature?: Carries<Signature>;
  /** The page call that goes straight to this operation. */
  readonly call?: RequestChannel;
  /**
   * The operation's arguments, out of that call: fields of the record that the page sent, 'input' for all of it,
   * 'owner' for the kind of window that called. Default: the arguments of the call.
   */
  readonly takes?: readonly string[];
  /** The answer while the feature is not there. Without this column the call throws. */
  readonly missing?: Awaited<ReturnType<Signature>>;
  /** For operations that add a listener: the push that brings the pages the same news. */
  readonly push?: PushChannel;
  /** Check of the answer before a plugin gets it. */
  readonly answers?: z.ZodType;
  /**
   * For operations that add a listener: check of the news that comes through a plugin. Without it listeners hear only
   * whether the plugin is on.
   */
  readonly hears?: z.ZodType;
  /** What listeners hear when the plugin is switched on or off. */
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
/** Arguments that pages may leave out are optional here too. */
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

/** A row for an operation that a page call goes straight to. Its arguments and its answer are those of the call. */
export const passes = <Call extends RequestChannel, const Names extends readonly Name<Call>[] | undefined = undefined>(
  call: Call,
  columns: { takes?: Names; missing?: AnswerOf<Channels[Call]> } & Answered<AnswerOf<Channels[Call]>> = {},
) =>
  ({ call, ...columns }) as Operation<(...given: Given<Call, Names>) => Awaitable<AnswerOf<Channels[Call]>>> & {
    call: Call;
  };

/** A row for any other operation. */
export const own = <Signature extends Method>(
  columns: Pick<Operation<Signature>, 'missing'> & Answered<Awaited<ReturnType<Signature>>> = {},
): Operation<Signature> => columns;

/**
 * A row for an operation that adds a listener. The pages get the same news as a push, and `whenSwitched` each time the
 * plugin is switched on or off.
 */
export const reports = <Name extends PushChannel>(
  push: Name,
  hears?: z.ZodType<PayloadOf<Channels[Name]>>,
  whenSwitched?: PayloadOf<Channels[Name]>,
): Operation<(listener: (payload: PayloadOf<Channels[Name]>) => void) => Off> => ({
  push,
  missing: () => {},
  ...(hears && { hears, whenSwitched }),
});
