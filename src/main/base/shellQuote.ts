/** One word of a POSIX shell, whatever stands in it. */
export const quotePosixShellArgument = (value: string): string => `'${value.replaceAll("'", `'"'"'`)}'`;
