/** How the pet's executable runs a script instead of the pet. */
export interface ScriptRunner {
  executable: string;
  /** Environment variables that this needs. */
  switches: Readonly<Record<string, string>>;
}

export const quote = (value: string) => `'${value.replaceAll("'", "'\\''")}'`;
export const quoteForPowerShell = (value: string) => `'${value.replaceAll("'", "''")}'`;

/** The hook program: at a path, or in the agent's copy of the plugin, whose folder the agent gives as a variable. */
export type HookScript = { path: string } | { rootVariable: string; inPlugin: string };

/**
 * Shell command that an agent runs at each event. It does nothing when the pet was moved or removed. It clears
 * NODE_OPTIONS, which are meant for the user's programs: some would make ours write into the agent's window.
 */
export function hookCommand(
  { executable, switches }: ScriptRunner,
  script: HookScript,
  platform: NodeJS.Platform,
): string {
  const names = Object.entries({ NODE_OPTIONS: '', ...switches });
  if (platform === 'win32') {
    const program = quoteForPowerShell(executable);
    const file =
      'path' in script
        ? quoteForPowerShell(script.path)
        : `"\${${script.rootVariable}}\\${script.inPlugin.replaceAll('/', '\\')}"`;
    const settings = names.map(([name, value]) => `$env:${name}=${quoteForPowerShell(value)}; `).join('');
    const isThere = `(Test-Path -LiteralPath ${program}) -and (Test-Path -LiteralPath ${file})`;
    return `if (${isThere}) { ${settings}& ${program} ${file} }`;
  }
  const program = quote(executable);
  const file = 'path' in script ? quote(script.path) : `"\${${script.rootVariable}}/${script.inPlugin}"`;
  const settings = names.map(([name, value]) => `${name}=${quote(value)} `).join('');
  return `[ ! -x ${program} ] || [ ! -f ${file} ] || ${settings}${program} ${file}`;
}
