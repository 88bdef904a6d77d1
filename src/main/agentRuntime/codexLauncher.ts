import { readFileSync } from 'node:fs';
import path from 'node:path';
import { systemDisk } from '../base/disk.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { quote, quoteForPowerShell, type ScriptRunner } from './hookCommand.ts';
import { quoteCmdArgument } from './terminal.ts';

export function codexHookLauncherPath(home: string, platform: NodeJS.Platform): string {
  return platform === 'win32'
    ? path.win32.join(home, '.vantrel-pal/bin/vantrel-agent-hook.cmd')
    : path.posix.join(home, '.vantrel-pal/bin/vantrel-agent-hook');
}

/**
 * Text of the launcher, which runs a script with the pet's executable, or nothing when the pet was moved or removed.
 */
export function codexHookLauncherScript({ executable, switches }: ScriptRunner, platform: NodeJS.Platform): string {
  const names = Object.entries(switches);
  if (platform === 'win32') {
    const program = quoteCmdArgument(executable);
    const lines = [
      '@echo off',
      'chcp 65001 >nul',
      `if not exist ${program} exit /b 0`,
      ...names.map(([name, value]) => `set "${name}=${value}"`),
      `${program} %*`,
    ];
    return `${lines.join('\r\n')}\r\n`;
  }
  const program = quote(executable);
  const lines = [
    '#!/bin/sh',
    `[ -x ${program} ] || exit 0`,
    // Meant for the user's programs: some options would make ours write into the agent's window.
    'unset NODE_OPTIONS',
    ...names.map(([name, value]) => `export ${name}=${quote(value)}`),
    `exec ${program} "$@"`,
  ];
  return `${lines.join('\n')}\n`;
}

/** Texts that a launcher contains if it runs this copy of the pet. */
export const codexLauncherMarks = ({ executable, switches }: ScriptRunner, platform: NodeJS.Platform): string[] => [
  platform === 'win32' ? quoteCmdArgument(executable) : quote(executable),
  ...Object.keys(switches),
];

/**
 * Shell command that Codex runs at each event: the launcher, if it exists, with the script in Codex's copy of the
 * plugin.
 */
export function codexHookCommand(launcher: string, platform: NodeJS.Platform): string {
  if (platform === 'win32') {
    const program = quoteForPowerShell(launcher);
    return `if (Test-Path -LiteralPath ${program}) { & ${program} "$env:PLUGIN_ROOT\\scripts\\lifecycle-hook.cjs" }`;
  }
  const program = quote(launcher);
  return `[ ! -x ${program} ] || ${program} "$PLUGIN_ROOT/scripts/lifecycle-hook.cjs"`;
}

/** File of the launcher. What `read` returns can be written back. */
export class LauncherFile {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** Undefined when the file is missing or unreadable. */
  read(): Buffer | undefined {
    try {
      return readFileSync(this.path);
    } catch {
      return undefined;
    }
  }

  write(content: string | Buffer | undefined): void {
    if (content === undefined) systemDisk.remove(this.path);
    else writePrivateFile(this.path, content, { mode: 0o700, folder: 'close' });
  }
}
