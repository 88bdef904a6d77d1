import { Buffer } from 'node:buffer';
import { EventEmitter } from 'node:events';
import { Socket } from 'node:net';

/**
 * The code of a plugin shares its objects with the code that shuts it in, and with Node's own. If it could change
 * `Function.prototype.apply`, it would see what Node passes to that, and some of it leads out. So a plugin gets the
 * language and little else, and cannot change shared objects.
 */

const language = [
  ...['globalThis', 'undefined', 'NaN', 'Infinity', 'isFinite', 'isNaN', 'parseFloat', 'parseInt', 'eval'],
  ...['decodeURI', 'decodeURIComponent', 'encodeURI', 'encodeURIComponent', 'escape', 'unescape'],
  ...['Object', 'Function', 'Boolean', 'Symbol', 'Number', 'BigInt', 'Math', 'Date', 'String', 'RegExp'],
  ...['Intl', 'JSON'],
  ...['Error', 'AggregateError', 'EvalError', 'RangeError', 'ReferenceError', 'SyntaxError', 'TypeError', 'URIError'],
  ...['Array', 'Map', 'Set', 'WeakMap', 'WeakSet', 'WeakRef', 'FinalizationRegistry', 'Iterator', 'Promise'],
  ...['Reflect', 'Proxy', 'SuppressedError', 'DisposableStack', 'AsyncDisposableStack'],
  ...['ArrayBuffer', 'SharedArrayBuffer', 'Atomics', 'DataView', 'Float16Array', 'Float32Array', 'Float64Array'],
  ...['Int8Array', 'Int16Array', 'Int32Array', 'BigInt64Array'],
  ...['Uint8Array', 'Uint8ClampedArray', 'Uint16Array', 'Uint32Array', 'BigUint64Array'],
];
const fromNode = ['URL', 'URLSearchParams', 'TextEncoder', 'TextDecoder', 'queueMicrotask'];

const silent = () => {};

/**
 * Returns a number, as browsers do: Node's timer objects are linked with each other, and lead to those of other code.
 */
const timer =
  (start: typeof setTimeout | typeof setInterval) =>
  (callback: (...given: unknown[]) => void, delay?: number, ...given: unknown[]): number =>
    Number(start(() => callback(...given), delay));
const { setTimeout, setInterval, clearTimeout } = globalThis;
const clear = (id: unknown) => clearTimeout(Number(id));

const replaced: Record<string, unknown> = {
  console: Object.freeze({ log: silent, info: silent, warn: silent, error: silent, debug: silent }),
  setTimeout: timer(setTimeout),
  setInterval: timer(setInterval),
  clearTimeout: clear,
  clearInterval: clear,
};

/** Removes all globals but those above, for good. */
export function hardenPluginGlobals(): void {
  const given = new Set([...language, ...fromNode]);
  // Goes by the names alone: reading some globals loads Node's HTTP client, which plugins could then reach.
  for (const name of Object.getOwnPropertyNames(globalThis)) {
    if (given.has(name)) Object.defineProperty(globalThis, name, { configurable: false, writable: false });
    else replaceGlobal(name, replaced[name]);
  }
  lockSharedObjects();
}

function replaceGlobal(name: string, value: unknown): void {
  Reflect.deleteProperty(globalThis, name);
  Object.defineProperty(globalThis, name, { value, configurable: false, enumerable: false, writable: false });
}

/** Examples of objects whose prototypes no property leads to, although every program can get them. */
const hidden = () => [
  ...[
    (function* () {})(),
    (async function* () {})(),
    async () => {},
    [].values(),
    new Map().entries(),
    new Set().values(),
  ],
  ...[''[Symbol.iterator](), ''.matchAll(/./g), new URLSearchParams().keys()],
];

function lockSharedObjects(): void {
  // All messages of this process go through Node's events, sockets and buffers, which a text decoder leads to. Buffers
  // have two classes: the hidden one makes them.
  const own = [EventEmitter.prototype, Socket.prototype, Buffer, Reflect.get(Buffer, Symbol.species)];
  const shared = new Set<object>([globalThis, ...own, ...hidden().map((example) => Object.getPrototypeOf(example))]);
  const add = (value: unknown) => {
    if (typeof value === 'function' || (typeof value === 'object' && value !== null)) shared.add(value);
  };
  // The set grows while it is read.
  for (const object of shared) {
    add(Object.getPrototypeOf(object));
    for (const [, { value, get, set }] of propertiesOf(object)) for (const part of [value, get, set]) add(part);
  }
  // Programs may still add globals of their own.
  shared.delete(globalThis);
  for (const object of shared) lock(object);
}

const propertiesOf = (object: object): [PropertyKey, PropertyDescriptor][] =>
  Reflect.ownKeys(object).map((key) => [key, Object.getOwnPropertyDescriptor(object, key)!]);

function lock(object: object): void {
  if (!Object.hasOwn(object, 'constructor')) {
    Object.freeze(object);
    return;
  }
  // Objects that inherit from it can still have values of their own under the same names.
  for (const [key, { value, writable, configurable, enumerable }] of propertiesOf(object)) {
    if (!writable || !configurable) continue;
    Object.defineProperty(object, key, { ...overridable(object, key, value), enumerable, configurable: false });
  }
  Object.seal(object);
}

/** A constant that inheriting objects can still replace for themselves, as in `object.toString = …`. */
const overridable = (owner: object, key: PropertyKey, constant: unknown): PropertyDescriptor => ({
  get: () => constant,
  set(this: object, value: unknown) {
    if (this === owner) throw new TypeError(`Cannot change the shared property ${String(key)}`);
    Object.defineProperty(this, key, { value, writable: true, enumerable: true, configurable: true });
  },
});
