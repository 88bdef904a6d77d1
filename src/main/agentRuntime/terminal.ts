import { accessSync, constants } from 'node:fs';
import { dirname, join } from 'node:path';
import type { AgentSourceId } from '../../shared/values.ts';
import { quotePosixShellArgument } from '../base/shellQuote.ts';

/** Agents that are started in a terminal. */
export type TerminalTarget = Extract<AgentSourceId, 'codex_cli' | 'dsh_web'>;

/** In a script of Windows "%" begins a variable, also between quotes. */
export const quoteCmdArgument = (value: string): string => `"${value.replaceAll('"', '""').replaceAll('%', '%%')}"`;

/** Text of the script that runs an agent in a new terminal. It tells our hook in Codex that this is one. */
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
      // Without `call`, a command that is a script itself would end this one.
      `call ${quoteCmdArgument(command)}${page}`,
      'pause >nul',
    ];
    return `${lines.join('\r\n')}\r\n`;
  }
  const lines = [
    // Most Linux systems lack zsh.
    platform === 'darwin' ? '#!/bin/zsh' : '#!/bin/sh',
    `cd ${quotePosixShellArgument(folder)} || exit 1`,
    // The Node that the command needs may lie beside it. On Windows npm's scripts look there by themselves.
    `export PATH=${quotePosixShellArgument(dirname(command))}:"$PATH"`,
    ...(isCodex ? ['export VANTREL_CODEX_SURFACE=codex_cli'] : []),
    `exec ${quotePosixShellArgument(command)}${page}`,
  ];
  return `${lines.join('\n')}\n`;
}

/** Terminals of Linux desktops, each with its option that precedes a command. The first ones are the user's choice. */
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

/** The first terminal on the search path. `given` precedes the command that it runs. */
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
