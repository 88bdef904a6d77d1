/** Types for pages, derived from the table of calls: the API object of each kind of window. */

import type { z } from 'zod';
import type { AnswerOf } from './calls.ts';
import type { Carries, WindowRole } from './row.ts';
import type { Channels } from './table.ts';

/** A file that was dropped onto the page. Its path is known only to the bridge. */
export interface DroppedFile {
  readonly name: string;
  readonly size: number;
}

type Given<Schemas> = Schemas extends readonly [infer First extends z.ZodType, ...infer Rest]
  ? undefined extends z.input<First>
    ? [value?: z.input<First>, ...Given<Rest>]
    : [value: z.input<First>, ...Given<Rest>]
  : [];

type Fields<Names, Value> = Names extends readonly [infer First, ...infer Rest]
  ? [First extends keyof Value ? Value[First] : never, ...Fields<Rest, Value>]
  : [];

type Accepts<Row> = Row extends { shape: 'dropped-files' }
  ? [files: readonly DroppedFile[]]
  : Row extends { shape: infer Names extends readonly string[]; takes: readonly [infer Schema extends z.ZodType] }
    ? Fields<Names, z.input<Schema>>
    : Row extends { takes: infer Schemas }
      ? Given<Schemas>
      : [];

type Method<Row> = Row extends { kind: 'push'; carries: Carries<infer Payload> }
  ? /** Returns the function that removes this listener. */ (listener: (payload: Payload) => void) => () => void
  : Row extends { kind: 'one-way' }
    ? (...given: Accepts<Row>) => void
    : (...given: Accepts<Row>) => Promise<AnswerOf<Row>>;

type OffersOf<Row> = Row extends { bridges: readonly (infer Role)[] }
  ? Role
  : Row extends { roles: readonly (infer Role)[] }
    ? Role
    : never;

type Api<Role extends WindowRole> = {
  readonly [Name in keyof Channels as Role extends OffersOf<Channels[Name]> ? Channels[Name]['method'] : never]: Method<
    Channels[Name]
  >;
};

export interface PetApi extends Api<'pet'> {}
export interface DropApi extends Api<'pet-drop'> {}
export interface SettingsApi extends Api<'settings'> {}
export interface ChatApi extends Api<'chat'> {}
export interface RestScreenApi extends Api<'rest-screen'> {}
