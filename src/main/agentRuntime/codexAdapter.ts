import { type OutsideTools, ToolError } from '../base/outsideTools.ts';
import type { AgentConnectionResult, AgentRuntimeAdapter, PluginProbe } from './adapter.ts';
import { CodexPlugin, type CodexPluginGiven, findCodexPlugin, type RunCodex } from './codexPlugin.ts';
import { askCommand, type Machine, type ResolveCommand, versionText } from './commandLookup.ts';

const limits = { timeLimitMs: 15_000, outputLimitBytes: 1_048_576 };
const versionTimeLimitMs = 5000;
const listTimeLimitMs = 10_000;

export interface CodexAdapterGiven extends CodexPluginGiven {
  machine: Machine;
  tools: Pick<OutsideTools, 'run'>;
  resolveCommand: ResolveCommand;
}

/** Links Codex. One plugin serves its terminal and its application. */
export class CodexAdapter implements AgentRuntimeAdapter {
  readonly #given: CodexAdapterGiven;
  readonly #plugin: CodexPlugin;
  #command: string | null = null;

  constructor(given: CodexAdapterGiven) {
    this.#given = given;
    this.#plugin = new CodexPlugin(given);
  }

  async install(): Promise<AgentConnectionResult> {
    const result = await this.#find();
    await this.#plugin.install(this.#codex());
    return result;
  }

  update(): Promise<AgentConnectionResult> {
    return this.install();
  }

  async resume(): Promise<AgentConnectionResult> {
    this.#plugin.mendLauncher();
    return this.#find();
  }

  /** Nothing to do here: the manager drops the events of a paused runtime. */
  async pause(): Promise<void> {}

  selfTest(): Promise<void> {
    return this.#plugin.selfTest(this.#codex());
  }

  uninstall(): Promise<void> {
    return this.#plugin.uninstall(this.#codex());
  }

  async probePlugin(): Promise<PluginProbe> {
    const command = this.#given.resolveCommand('codex');
    return findCodexPlugin((...words) => this.#run(command, words, listTimeLimitMs));
  }

  async #find(): Promise<AgentConnectionResult> {
    this.#command = this.#given.resolveCommand('codex');
    return { version: await this.#readVersion(this.#command), connected: false };
  }

  #codex(): RunCodex {
    const command = this.#command ?? this.#given.resolveCommand('codex');
    return (...words) => this.#run(command, words);
  }

  #run(command: string, words: readonly string[], timeLimitMs = limits.timeLimitMs): Promise<string> {
    return askCommand(this.#given, command, words, { ...limits, timeLimitMs });
  }

  async #readVersion(command: string): Promise<string | null> {
    try {
      return versionText(await this.#run(command, ['--version'], versionTimeLimitMs));
    } catch (error) {
      if (error instanceof ToolError && error.code === 'ENOENT') throw error;
      return null;
    }
  }
}
