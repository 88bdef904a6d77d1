/** Types for main, derived from the table of calls: handlers and pushes. */

import type { z } from 'zod';
import type { Carried, Carries, OneWayRow, PushRow, RequestRow, Rows } from './row.ts';
import type { Channels } from './table.ts';

type Parsed<Schemas> = Schemas extends readonly [infer First extends z.ZodType, ...infer Rest]
  ? [z.output<First>, ...Parsed<Rest>]
  : [];

export type ArgumentsOf<Row> = Row extends { takes: infer Schemas } ? Parsed<Schemas> : [];
// biome-ignore lint/suspicious/noConfusingVoidType: a handler without an answer may return nothing
export type AnswerOf<Row> = Row extends { answers: infer Answer } ? Carried<Answer> : void;
export type RolesOf<Row> = Row extends { roles: readonly (infer Role)[] } ? Role : never;

/** One handler per call of a group. It gets the caller, then the validated arguments. */
export type Handlers<Group extends Rows, Caller extends { role: unknown }> = {
  [Channel in keyof Group as Group[Channel] extends RequestRow | OneWayRow ? Channel : never]: (
    caller: Omit<Caller, 'role'> & { role: RolesOf<Group[Channel]> },
    ...args: ArgumentsOf<Group[Channel]>
  ) => AnswerOf<Group[Channel]> | Promise<AnswerOf<Group[Channel]>>;
};

export type PushChannel = { [Name in keyof Channels]: Channels[Name] extends PushRow ? Name : never }[keyof Channels];

/** Sends a push to every open window whose role the table lists. */
export type Push = <Name extends PushChannel>(channel: Name, payload: PayloadOf<Channels[Name]>) => void;
export type PayloadOf<Row> = Row extends { carries: Carries<infer Payload> } ? Payload : never;
