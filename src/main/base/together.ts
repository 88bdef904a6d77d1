type Method = (...given: unknown[]) => unknown;

/** Several objects that answer as one. What two of them can do, the first one does. */
export function together<One extends object, Two extends object, Three extends object>(
  ...parts: [One, Two, Three]
): One & Two & Three {
  const methods = new Proxy({} as Record<string, Method | undefined>, {
    get: (_, name) => {
      const part = parts.find((part) => name in part) as Record<PropertyKey, Method> | undefined;
      return part?.[name]?.bind(part);
    },
  });
  return methods as One & Two & Three;
}
