/** How the own executable runs a script instead of the pet. */
export interface ScriptRunner {
  executable: string;
  /** What has to be set for it, if anything. */
  switches: Readonly<Record<string, string>>;
}

export const quote = (value: string) => `'${value.replaceAll("'", "'\\''")}'`;
export const quoteForPowerShell = (value: string) => `'${value.replaceAll("'", "''")}'`;

/** Where the hook program lies: at a path, or in the copy of the plugin whose folder the agent fills in. */
export type HookScript = { path: string } | { rootVariable: string; inPlugin: string };

/**
 * What an agent runs at each event. When the pet was moved or removed, nothing happens. The switches for Node are meant
 * for programs of the user: with some of them ours would write into the agent's window.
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
