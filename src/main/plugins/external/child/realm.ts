/**
 * The code of a plugin lives among the same objects as the code that shuts it in, and as Node's own. Whoever can change
 * `Function.prototype.apply` sees what Node calls with it, and one of that is the way out. So what everybody shares
 * stays as it is.
 */

const ways = ['process', 'Buffer', 'fetch', 'WebSocket', 'EventSource', 'Navigator', 'Worker'];
const silent = () => {};

/**
 * Takes away what leads out. `Buffer` goes before `WebSocket`: looking at that one loads Node's HTTP client, which then
 * lies about for everybody, and which cannot load without `Buffer`.
 */
export function hardenPluginGlobals(): void {
  const console = Object.freeze({ log: silent, info: silent, warn: silent, error: silent, debug: silent });
  const replacements: [string, unknown][] = [
    ...ways.map((name): [string, undefined] => [name, undefined]),
    ['console', console],
  ];
  for (const [name, value] of replacements) {
    try {
      Object.defineProperty(globalThis, name, { value, configurable: false, enumerable: false, writable: false });
    } catch {
      // What cannot be loaded any more cannot be replaced either.
    }
  }
  lockSharedObjects();
}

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
    for (const { value, get, set } of propertiesOf(object).values()) for (const part of [value, get, set]) add(part);
  }
  for (const object of shared) lock(object);
}

function propertiesOf(object: object): Map<PropertyKey, PropertyDescriptor> {
  const properties = new Map<PropertyKey, PropertyDescriptor>();
  for (const key of Reflect.ownKeys(object)) {
    try {
      properties.set(key, Object.getOwnPropertyDescriptor(object, key)!);
    } catch {
      // Some globals load only when somebody looks, and not without what was taken away.
    }
  }
  return properties;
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
