import type { z } from 'zod';

/** The kinds of window, with the page and the bridge of each. A message is allowed by the kind that it comes from. */
export const windowKinds = {
  pet: { page: 'index.html', bridge: 'pet' },
  'pet-drop': { page: 'drop.html', bridge: 'drop' },
  settings: { page: 'settings.html', bridge: 'settings' },
  chat: { page: 'conversation.html', bridge: 'chat' },
  'rest-screen': { page: 'rest.html', bridge: 'rest' },
} as const;
export type WindowRole = keyof typeof windowKinds;
export const windowRoles = Object.keys(windowKinds) as WindowRole[];

/** Brings a type into the table. There is nothing in it when the program runs. */
export interface Carries<Value> {
  readonly example?: () => Value;
}
export const type = <Value>(): Carries<Value> => ({});

/**
 * How the bridge forms the one argument of a call: a list of names puts the
 * given values into one record, 'dropped-files' turns files into their paths.
 */
export type Shaping = readonly string[] | 'dropped-files';

interface Row {
  /** Who may send it, or, for a push, who receives it. */
  readonly roles: readonly WindowRole[];
  /** Its name in the bridges. */
  readonly method: string;
  /** The windows whose bridge has it, where these are not the same as `roles`. */
  readonly bridges?: readonly WindowRole[];
}

interface Call extends Row {
  /** One schema an argument. */
  readonly takes?: readonly z.ZodType[];
  readonly shape?: Shaping;
}

export interface RequestRow extends Call {
  readonly kind: 'request';
  readonly answers?: Carries<unknown>;
}

export interface OneWayRow extends Call {
  readonly kind: 'one-way';
}

export interface PushRow extends Row {
  readonly kind: 'push';
  readonly carries: Carries<unknown>;
}

export type AnyRow = RequestRow | OneWayRow | PushRow;
export type Rows = Readonly<Record<string, AnyRow>>;

/** The window waits for the answer, or learns that there is none. */
export const request = <const Given extends Omit<RequestRow, 'kind'>>(row: Given) =>
  ({ kind: 'request', ...row }) as const;

/** Quick input without an answer; what is not allowed or malformed is dropped. */
export const oneWay = <const Given extends Omit<OneWayRow, 'kind'>>(row: Given) =>
  ({ kind: 'one-way', ...row }) as const;

/** From main to every open window of these roles. */
export const push = <const Given extends Omit<PushRow, 'kind'>>(row: Given) => ({ kind: 'push', ...row }) as const;

export type Carried<Carrier> = Carrier extends Carries<infer Value> ? Value : undefined;
