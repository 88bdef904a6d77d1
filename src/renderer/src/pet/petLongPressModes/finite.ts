export function requireFinite(message: string, ...values: number[]): void {
  if (!values.every(Number.isFinite)) throw new TypeError(message);
}

/** The error names the first value that is not finite. */
export function requireEachFinite(values: Record<string, number>): void {
  for (const [name, value] of Object.entries(values)) requireFinite(`${name} must be finite`, value);
}
