/** Quotes any text as a single word for a POSIX shell. */
export const quotePosixShellArgument = (value: string): string => `'${value.replaceAll("'", `'"'"'`)}'`;
