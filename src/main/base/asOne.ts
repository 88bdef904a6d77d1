type Method = (...given: unknown[]) => unknown;
type Part = Record<PropertyKey, Method | undefined>;

/** Several objects that answer as one. What two of them can do, the first one does. */
export function asOne<One extends object, Two extends object, Three extends object = object>(
  ...parts: [One, Two, Three?]
): One & Two & Three {
  const methods = new Proxy({} as Part, {
    get: (_, name) => {
      const part = (parts as (Part | undefined)[]).find((part) => part?.[name]);
      return part?.[name]?.bind(part);
    },
  });
  return methods as One & Two & Three;
}
