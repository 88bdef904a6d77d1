type Method = (...given: unknown[]) => unknown;
type Part = Record<PropertyKey, Method | undefined>;

/** Combines objects into one. A method that several of them have comes from the first. */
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
