import { join } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import type { AgentSourceId } from '../../shared/values.ts';
import type { OutsideTools } from '../base/outsideTools.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { agentRuntimeError } from './adapter.ts';
import type { Machine, ResolveCommand } from './commandLookup.ts';
import { dshWebPort, probeDshWebPort, waitForDshWeb } from './dshWeb.ts';
import { findTerminal, type TerminalTarget, terminalLauncherScript } from './terminal.ts';

const openLimits = { timeLimitMs: 15_000, outputLimitBytes: 65_536 };

/** How applications are started: by name on macOS, by link on Windows, by command on Linux. */
const applications = {
  codex_app: { names: ['ChatGPT', 'Codex'], scheme: 'chatgpt:', command: 'chatgpt' },
  qwenwork_desktop: { names: ['QwenWorkCN'], scheme: 'qwenwork-cn:', command: 'qwenworkcn' },
  workbuddy_desktop: { names: ['WorkBuddy'], scheme: 'workbuddy:', command: 'workbuddy' },
} as const;

export interface LauncherGiven {
  userDataDirectory: string;
  machine: Machine;
  tools: Pick<OutsideTools, 'run' | 'launch'>;
  resolveCommand: ResolveCommand;
  openInBrowser: (url: string) => unknown;
  clock: Pick<Clock, 'after'>;
  probeDshWeb?: typeof probeDshWebPort;
}

/** Opens an agent where its user works with it: its application, or a terminal with its command. */
export class AgentRuntimeLauncher {
  readonly #given: LauncherGiven;

  constructor(given: LauncherGiven) {
    this.#given = given;
  }

  async open(target: AgentSourceId): Promise<void> {
    if (target === 'codex_cli') await this.#runInTerminal(target, this.#given.resolveCommand('codex'));
    else if (target === 'dsh_web') await this.#openDshWeb();
    else await this.#openApplication(applications[target]);
  }

  async #openDshWeb(): Promise<void> {
    const { resolveCommand, openInBrowser, clock, probeDshWeb = probeDshWebPort } = this.#given;
    const state = await probeDshWeb();
    if (state === 'occupied') throw agentRuntimeError('PORT_IN_USE');
    if (state === 'available') {
      await this.#runInTerminal('dsh_web', resolveCommand('dsh'));
      // DeepSeek Harness then opens its page by itself.
      return waitForDshWeb(() => probeDshWeb(), clock);
    }
    await openInBrowser(`http://127.0.0.1:${dshWebPort}`);
  }

  async #openApplication({ names, scheme, command }: (typeof applications)[keyof typeof applications]): Promise<void> {
    const { machine, tools } = this.#given;
    if (machine.platform === 'win32') return this.#startOnWindows(scheme);
    if (machine.platform !== 'darwin') {
      return tools.launch(command, []).catch(() => {
        throw agentRuntimeError('OPEN_FAILED');
      });
    }
    for (const [index, name] of names.entries()) {
      try {
        await tools.run('/usr/bin/open', ['-a', name], openLimits);
        return;
      } catch (error) {
        if (index === names.length - 1) throw error;
      }
    }
  }

  async #runInTerminal(target: TerminalTarget, command: string): Promise<void> {
    const { userDataDirectory, machine, tools } = this.#given;
    const { platform, home } = machine;
    const script = join(
      userDataDirectory,
      'agent-runtime/launchers',
      `${target}.${platform === 'win32' ? 'cmd' : 'command'}`,
    );
    const text = terminalLauncherScript({ platform, target, folder: home, command });
    writePrivateFile(script, text, { mode: 0o700, folder: 'close' });
    if (platform === 'win32') return this.#startOnWindows(script);
    if (platform === 'darwin') return void (await tools.run('/usr/bin/open', [script], openLimits));
    const terminal = findTerminal(machine.environment.PATH ?? '');
    // The agent is there, only a terminal is missing.
    if (!terminal) throw agentRuntimeError('OPEN_FAILED');
    await tools.launch(terminal.command, [...terminal.given, script], { folder: home }).catch(() => {
      throw agentRuntimeError('OPEN_FAILED');
    });
  }

  #startOnWindows(what: string): Promise<void> {
    return this.#given.tools.launch('cmd.exe', ['/d', '/s', '/c', 'start', '', what]);
  }
}
