/**
 * The code of a plugin lives among the same objects as the code that shuts it in, and as Node's own. Whoever can change
 * `Function.prototype.apply` sees what Node calls with it, and one of that is the way out. So what everybody shares
 * stays as it is.
 */

/** Most of them belong to Node's HTTP client. Who only looks at one loads it, and then it lies about for everybody. */
const ways = ['process', 'Buffer', 'fetch', 'WebSocket', 'EventSource', 'Navigator', 'Worker'];
const remnants = ['FormData', 'Headers', 'Request', 'Response', 'MessageEvent', 'CloseEvent'];
const silent = () => {};

/** Takes away what leads out, unseen. Without `Buffer`, that client cannot load any more. */
export function hardenPluginGlobals(): void {
  const console = Object.freeze({ log: silent, info: silent, warn: silent, error: silent, debug: silent });
  for (const name of [...ways, ...remnants]) replaceGlobal(name, undefined);
  replaceGlobal('console', console);
  lockSharedObjects();
}

function replaceGlobal(name: string, value: unknown): void {
  Reflect.deleteProperty(globalThis, name);
  Object.defineProperty(globalThis, name, { value, configurable: false, enumerable: false, writable: false });
}

/** Globals that Node loads when somebody looks, at the price of all others together. No secret of its own goes through them. */
const loadedWhenUsed = /Stream|Queuing|crypto/i;

/** No property leads to them, but every program can have them. */
const hidden = () => [
  (function* () {})(),
  (async function* () {})(),
  async () => {},
  [].values(),
  new Map().entries(),
  new Set().values(),
  ''[Symbol.iterator](),
  ''.matchAll(/./g),
];

function lockSharedObjects(): void {
  const shared = new Set<object>([globalThis, ...hidden().map((example) => Object.getPrototypeOf(example))]);
  const add = (value: unknown) => {
    if (typeof value === 'function' || (typeof value === 'object' && value !== null)) shared.add(value);
  };
  // The set grows while it is read.
  for (const object of shared) {
    add(Object.getPrototypeOf(object));
    for (const [, { value, get, set }] of propertiesOf(object)) for (const part of [value, get, set]) add(part);
  }
  for (const object of shared) lock(object);
}

function propertiesOf(object: object): [PropertyKey, PropertyDescriptor][] {
  const isLoaded = (key: PropertyKey) => object !== globalThis || !loadedWhenUsed.test(String(key));
  const keys = Reflect.ownKeys(object).filter(isLoaded);
  return keys.map((key) => [key, Object.getOwnPropertyDescriptor(object, key)!]);
}

function lock(object: object): void {
  const isPrototype = Object.hasOwn(object, 'constructor');
  for (const [key, { value, writable, configurable, enumerable }] of propertiesOf(object)) {
    if (!writable || !configurable) continue;
    const property = isPrototype ? overridable(object, key, value) : { value, writable: false };
    Object.defineProperty(object, key, { ...property, enumerable, configurable: false });
  }
  // Programs may still add globals of their own.
  if (object !== globalThis) Object.freeze(object);
}

/** A constant that those who inherit it can still replace for themselves, as in `object.toString = …`. */
const overridable = (owner: object, key: PropertyKey, constant: unknown): PropertyDescriptor => ({
  get: () => constant,
  set(this: object, value: unknown) {
    if (this === owner) throw new TypeError(`Cannot change the shared property ${String(key)}`);
    Object.defineProperty(this, key, { value, writable: true, enumerable: true, configurable: true });
  },
});
