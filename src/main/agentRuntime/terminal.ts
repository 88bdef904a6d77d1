import { accessSync, constants } from 'node:fs';
import { dirname, join } from 'node:path';
import type { AgentSourceId } from '../../shared/values.ts';
import { quotePosixShellArgument } from '../base/shellQuote.ts';

/** The targets that live in a terminal. */
export type TerminalTarget = Extract<AgentSourceId, 'codex_cli' | 'dsh_web'>;

/** In a script "%" begins a variable, also between quotes. */
export const quoteCmdArgument = (value: string): string => `"${value.replaceAll('"', '""').replaceAll('%', '%%')}"`;

/** What runs an agent in a new terminal, and tells it where it runs. */
export function terminalLauncherScript(given: {
  platform: NodeJS.Platform;
  target: TerminalTarget;
  folder: string;
  command: string;
}): string {
  const { platform, target, folder, command } = given;
  const isCodex = target === 'codex_cli';
  const page = isCodex ? '' : ' web';
  if (platform === 'win32') {
    const lines = [
      '@echo off',
      'chcp 65001 >nul',
      `cd /d ${quoteCmdArgument(folder)}`,
      ...(isCodex ? ['set "VANTREL_CODEX_SURFACE=codex_cli"'] : []),
      // Another script ends this one unless it is called.
      `call ${quoteCmdArgument(command)}${page}`,
      'pause >nul',
    ];
    return `${lines.join('\r\n')}\r\n`;
  }
  const lines = [
    // Few Linux systems have the shell of macOS.
    platform === 'darwin' ? '#!/bin/zsh' : '#!/bin/sh',
    `cd ${quotePosixShellArgument(folder)} || exit 1`,
    // The Node that it wants may lie beside it. The scripts of npm on Windows look there by themselves.
    `export PATH=${quotePosixShellArgument(dirname(command))}:"$PATH"`,
    ...(isCodex ? ['export VANTREL_CODEX_SURFACE=codex_cli'] : []),
    `exec ${quotePosixShellArgument(command)}${page}`,
  ];
  return `${lines.join('\n')}\n`;
}

/** The terminals of Linux desktops, the user's own choice first, and what each wants before a command. */
const terminals: readonly [name: string, ...given: string[]][] = [
  ['x-terminal-emulator', '-e'],
  ['xdg-terminal-exec'],
  ['gnome-terminal', '--'],
  ['kgx', '-e'],
  ['konsole', '-e'],
  ['xfce4-terminal', '-x'],
  ['mate-terminal', '-x'],
  ['lxterminal', '-e'],
  ['ptyxis', '--'],
  ['kitty'],
  ['alacritty', '-e'],
  ['wezterm', 'start', '--'],
  ['foot'],
  ['xterm', '-e'],
];

/** The first terminal on the search path. `given` stands before the command that it shall run. */
export function findTerminal(searchPath: string): { command: string; given: string[] } | undefined {
  for (const [name, ...given] of terminals) {
    for (const folder of searchPath.split(':').filter(Boolean)) {
      const command = join(folder, name);
      try {
        accessSync(command, constants.X_OK);
        return { command, given };
      } catch {
        // Not here.
      }
    }
  }
  return undefined;
}
