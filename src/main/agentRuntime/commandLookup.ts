import { accessSync, constants, readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import type { OutsideTools, ToolRun } from '../base/outsideTools.ts';
import type { Environment } from '../base/userEnvironment.ts';

/** The machine on which commands are looked for. */
export interface Machine {
  platform: NodeJS.Platform;
  home: string;
  environment: Environment;
}

export type CommandName = 'codex' | 'dsh';
export type ResolveCommand = (name: CommandName) => string;

const pathsOf = ({ platform }: Pick<Machine, 'platform'>) => (platform === 'win32' ? path.win32 : path.posix);
const unique = (values: readonly string[]) => [...new Set(values)];

export function localAppData({ home, environment }: Machine): string {
  return environment.LOCALAPPDATA || path.win32.join(home, 'AppData/Local');
}

/** The desktop applications that bring Codex along, and the command inside each. */
export function codexAppRoots(machine: Machine): { root: string; command: string }[] {
  const { platform, home } = machine;
  if (platform === 'win32') {
    const root = path.win32.join(localAppData(machine), 'Programs/ChatGPT');
    return [{ root, command: path.win32.join(root, 'resources/codex.exe') }];
  }
  if (platform !== 'darwin') return [];
  return ['/Applications', path.posix.join(home, 'Applications')].flatMap((folder) =>
    ['ChatGPT.app', 'Codex.app'].map((name) => {
      const root = path.posix.join(folder, name);
      return { root, command: path.posix.join(root, 'Contents/Resources/codex') };
    }),
  );
}

/** Folders of the Node versions that nvm has installed. Node 22 comes first, since DeepSeek Harness needs it. */
function nvmFolders({ home }: Machine): string[] {
  const versions = path.posix.join(home, '.nvm/versions/node');
  const names = listOrNothing(versions);
  const byVersion = new Intl.Collator('en', { numeric: true });
  const rank = (name: string) => Number(!name.startsWith('v22.'));
  names.sort((a, b) => rank(a) - rank(b) || byVersion.compare(b, a));
  return names.map((name) => path.posix.join(versions, name, 'bin'));
}

function listOrNothing(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

export function commandCandidates(name: CommandName, machine: Machine): string[] {
  const { platform, home, environment } = machine;
  const { join, delimiter } = pathsOf(machine);
  const isWindows = platform === 'win32';
  const inApps = name === 'codex' ? codexAppRoots(machine).map(({ command }) => command) : [];
  const inNvm = isWindows ? [] : nvmFolders(machine);
  const folders = [
    ...(name === 'dsh' ? inNvm : []),
    ...searchPath(environment).split(delimiter).filter(Boolean),
    ...(isWindows
      ? [environment.APPDATA && join(environment.APPDATA, 'npm')].filter((folder) => folder !== undefined)
      : [join(home, '.local/bin'), join(home, '.volta/bin'), '/opt/homebrew/bin', '/usr/local/bin']),
    ...inNvm,
  ].filter(Boolean);
  return unique([...inApps, ...folders.map((folder) => join(folder, isWindows ? `${name}.cmd` : name))]);
}

/** Also searches usual folders that are not on the PATH of programs started by a click. */
export function resolveRuntimeCommand(name: CommandName, machine: Machine): string {
  const needed = machine.platform === 'win32' ? constants.F_OK : constants.X_OK;
  const found = commandCandidates(name, machine).find((candidate) => {
    try {
      accessSync(candidate, needed);
      return statSync(candidate).isFile();
    } catch {
      return false;
    }
  });
  if (found) return found;
  throw Object.assign(new Error(`${name.toUpperCase()}_COMMAND_NOT_FOUND`), { code: 'ENOENT' });
}

/** Environment with the PATH for tools installed by npm or pnpm, which need the programs beside them. */
export function runtimeCommandEnvironment(command: string, machine: Machine): Record<string, string | undefined> {
  const { platform, home, environment } = machine;
  const { join, dirname, delimiter } = pathsOf(machine);
  const known =
    platform === 'win32'
      ? [
          environment.APPDATA && join(environment.APPDATA, 'npm'),
          environment.LOCALAPPDATA && join(environment.LOCALAPPDATA, 'pnpm'),
        ]
      : [
          join(home, 'Library/pnpm'),
          join(home, '.local/share/pnpm'),
          join(home, '.local/bin'),
          '/opt/homebrew/bin',
          '/usr/local/bin',
        ];
  const folders = [dirname(command), environment.PNPM_HOME, ...known, ...searchPath(environment).split(delimiter)];
  const withoutPath = Object.entries(environment).filter(([name]) => name.toUpperCase() !== 'PATH');
  const kept = folders.filter((folder): folder is string => Boolean(folder));
  return { ...Object.fromEntries(withoutPath), PATH: unique(kept).join(delimiter) };
}

/** Runs such a tool with all that it needs on its PATH, and returns its output. */
export function askCommand(
  { tools, machine }: { tools: Pick<OutsideTools, 'run'>; machine: Machine },
  command: string,
  words: readonly string[],
  limits: ToolRun,
): Promise<string> {
  const environment = { PATH: runtimeCommandEnvironment(command, machine).PATH };
  return tools.run(command, words, { ...limits, environment });
}

/** Version from a tool's output, cut to what can be shown. Null for an empty output. */
export const versionText = (output: string): string | null => output.trim().slice(0, 80) || null;

/** Windows calls the variable "Path". */
function searchPath(environment: Environment): string {
  return Object.entries(environment).find(([name]) => name.toUpperCase() === 'PATH')?.[1] ?? '';
}
