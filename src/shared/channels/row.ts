import type { z } from 'zod';

/** Each kind of window with its page and bridge. What a message may do depends on the kind that sent it. */
export const windowKinds = {
  pet: { page: 'index.html', bridge: 'pet' },
  'pet-drop': { page: 'drop.html', bridge: 'drop' },
  settings: { page: 'settings.html', bridge: 'settings' },
  chat: { page: 'conversation.html', bridge: 'chat' },
  'rest-screen': { page: 'rest.html', bridge: 'rest' },
} as const;
export type WindowRole = keyof typeof windowKinds;
export const windowRoles = Object.keys(windowKinds) as WindowRole[];

/** Carries a type in the table. It holds no value at run time. */
export interface Carries<Value> {
  readonly example?: () => Value;
}
export const type = <Value>(): Carries<Value> => ({});

/**
 * How the bridge turns a method's arguments into the single argument of the call: a list of names makes a record of
 * them, 'dropped-files' replaces files by their paths.
 */
export type Shaping = readonly string[] | 'dropped-files';

interface Row {
  /** The windows that may send it, or that receive a push. */
  readonly roles: readonly WindowRole[];
  /** The method's name in the bridge. */
  readonly method: string;
  /** The windows that have the method, if they differ from `roles`. */
  readonly bridges?: readonly WindowRole[];
}

interface Call extends Row {
  /** One schema per argument. */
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

/** A call with an answer. Rejects when it is not allowed or invalid. */
export const request = <const Given extends Omit<RequestRow, 'kind'>>(row: Given) =>
  ({ kind: 'request', ...row }) as const;

/** A call without an answer, for frequent input. Dropped when it is not allowed or invalid. */
export const oneWay = <const Given extends Omit<OneWayRow, 'kind'>>(row: Given) =>
  ({ kind: 'one-way', ...row }) as const;

/** A message from main to every open window of these roles. */
export const push = <const Given extends Omit<PushRow, 'kind'>>(row: Given) => ({ kind: 'push', ...row }) as const;

export type Carried<Carrier> = Carrier extends Carries<infer Value> ? Value : undefined;
