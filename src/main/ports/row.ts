/** The columns of the table of operations, and the types that come out of them. */

import type { z } from 'zod';
import type { AnswerOf, ArgumentsOf, PayloadOf, PushChannel, RolesOf } from '../../shared/channels/calls.ts';
import type { Carries, RequestRow } from '../../shared/channels/row.ts';
import type { Channels } from '../../shared/channels/table.ts';
import type { Off } from '../../shared/emitter.ts';

export type Awaitable<Value> = Value | Promise<Value>;

// biome-ignore lint/suspicious/noExplicitAny: stands for every method, whatever it takes
export type Method = (...given: any[]) => unknown;

type RequestChannel = {
  [Name in keyof Channels]: Channels[Name] extends RequestRow ? Name : never;
}[keyof Channels];

export interface Operation<Signature extends Method = Method> {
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
}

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
  columns: { takes?: Names; missing?: AnswerOf<Channels[Call]> } = {},
) =>
  ({ call, ...columns }) as Operation<(...given: Given<Call, Names>) => Awaitable<AnswerOf<Channels[Call]>>> & {
    call: Call;
  };

/** An operation with a signature of its own. */
export const own = <Signature extends Method>(
  columns: Pick<Operation<Signature>, 'missing'> = {},
): Operation<Signature> => columns;

/** Adds a listener. The pages hear the same through a push. */
export const reports = <Name extends PushChannel>(
  push: Name,
): Operation<(listener: (payload: PayloadOf<Channels[Name]>) => void) => Off> => ({ push, missing: () => {} });
