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

/** Runs a script with the pet's executable. When the pet was moved or removed, nothing happens. */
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
    // Meant for programs of the user: with some of them ours would write into the agent's window.
    'unset NODE_OPTIONS',
    ...names.map(([name, value]) => `export ${name}=${quote(value)}`),
    `exec ${program} "$@"`,
  ];
  return `${lines.join('\n')}\n`;
}

/** What has to stand in the launcher for it to run this very pet. */
export const codexLauncherMarks = ({ executable, switches }: ScriptRunner, platform: NodeJS.Platform): string[] => [
  platform === 'win32' ? quoteCmdArgument(executable) : quote(executable),
  ...Object.keys(switches),
];

/** What Codex runs at each event: the launcher, if it is there, with the script in Codex's own copy of the plugin. */
export function codexHookCommand(launcher: string, platform: NodeJS.Platform): string {
  if (platform === 'win32') {
    const program = quoteForPowerShell(launcher);
    return `if (Test-Path -LiteralPath ${program}) { & ${program} "$env:PLUGIN_ROOT\\scripts\\lifecycle-hook.cjs" }`;
  }
  const program = quote(launcher);
  return `[ ! -x ${program} ] || ${program} "$PLUGIN_ROOT/scripts/lifecycle-hook.cjs"`;
}

/** The launcher as a file that can be put back as it was. */
export class LauncherFile {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** None when there is none that can be read. */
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
