import type { windowKinds } from '../shared/channels/row.ts';
import type { BridgeMethod } from '../shared/channels/table.ts';

declare global {
  /** Inserted by scripts/build.ts. */
  const methodsOf: Readonly<Record<(typeof windowKinds)[keyof typeof windowKinds]['bridge'], readonly BridgeMethod[]>>;
}

type Call = (...given: unknown[]) => unknown;

function shaped({ shape }: BridgeMethod, given: unknown[], host: VantrelHost): unknown[] {
  if (shape === undefined) return given;
  if (shape === 'dropped-files') return [Array.from(given[0] as Iterable<File>, (file) => host.pathOfFile(file))];
  return [Object.fromEntries(shape.map((name, index) => [name, given[index]]))];
}

function callOf(method: BridgeMethod, host: VantrelHost): Call {
  const { channel, kind } = method;
  if (kind === 'request') return (...given) => host.invoke(channel, ...shaped(method, given, host));
  if (kind === 'one-way') return (...given) => host.send(channel, ...shaped(method, given, host));
  return (listener) => host.on(channel, (payload) => (listener as Call)(payload));
}

/** The object that a page gets as its API, with one function per method. */
export const createCalls = (methods: readonly BridgeMethod[], host: VantrelHost): Record<string, Call> =>
  Object.fromEntries(methods.map((method) => [method.name, callOf(method, host)]));
