import { existsSync } from 'node:fs';
import type { Clock } from '../../../shared/clock.ts';
import type { AgentRuntimeId } from '../../../shared/values.ts';
import { type OutsideTools, ToolError } from '../../base/outsideTools.ts';
import type { PluginProbe, SoftwareProbe } from '../adapter.ts';
import {
  askCommand,
  type CommandName,
  codexAppRoots,
  type Machine,
  type ResolveCommand,
  versionText,
} from '../commandLookup.ts';
import { probeDshWebPort } from '../dshWeb.ts';
import { probeDesktopSoftware, qwenWorkPaths, readAppBundleVersion, workBuddyInstallPaths } from './desktopSoftware.ts';
import { parseCodexPluginList, parseDshPluginList } from './pluginLists.ts';
import { listProcessCommands } from './processes.ts';
import { RememberedAnswers } from './rememberedAnswers.ts';
import { brokenPluginProbe, type DiscoveryProbes, missingSoftwareProbe, pluginProbe } from './scanner.ts';

/** Asks DeepSeek Harness for its plugins. */
export const dshPluginList = ['plugin', '--profile', 'web', 'list', '--depth', '0', '--json'];

const versionLimits = { timeLimitMs: 5000, outputLimitBytes: 65_536 };
const listLimits = { timeLimitMs: 10_000, outputLimitBytes: 1_048_576 };

interface ProbesGiven {
  machine: Machine;
  tools: Pick<OutsideTools, 'run' | 'groups'>;
  resolveCommand: ResolveCommand;
  clock: Pick<Clock, 'now'>;
  /** Those that adapters have, and any that take the place of one below. */
  others: Pick<DiscoveryProbes, 'qwenWorkPlugin' | 'workBuddyPlugin'> & Partial<DiscoveryProbes>;
}

/** Processes, port and files are looked at each time; of the tools, which cost much more, the last answers are kept. */
export function defaultDiscoveryProbes(
  given: ProbesGiven,
): DiscoveryProbes & { askToolsAnew(runtime?: AgentRuntimeId): void } {
  const { machine, tools, resolveCommand, clock, others } = given;
  const { platform } = machine;
  const answers = new RememberedAnswers(clock);
  const ask = (command: string, words: readonly string[], limits: typeof listLimits) =>
    askCommand(given, command, words, limits);

  const qwenWork = qwenWorkPaths(machine);
  const workBuddy = workBuddyInstallPaths(machine);

  return {
    // Every question begins with the name of its agent.
    askToolsAnew: (runtime) => answers.forget(runtime),

    async codexApp(): Promise<SoftwareProbe> {
      const found = codexAppRoots(machine).filter(({ root }) => existsSync(root));
      const [first] = found;
      if (!first) return missingSoftwareProbe;
      const plist = `${first.root}/Contents/Info.plist`;
      return {
        availability: found.length > 1 ? 'multiple' : 'detected',
        version:
          platform === 'darwin' ? await answers.get('codexApp', plist, () => readAppBundleVersion(tools, plist)) : null,
        command: existsSync(first.command) ? first.command : null,
      };
    },

    async runtimeCommand(name: CommandName): Promise<SoftwareProbe> {
      try {
        const command = resolveCommand(name);
        const version = await answers.get(`${name} version`, command, () =>
          ask(command, ['--version'], versionLimits).then(versionText, () => null),
        );
        return { availability: 'detected', version, command };
      } catch (error) {
        const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
        return { ...missingSoftwareProbe, availability: isMissing ? 'not_found' : 'unknown' };
      }
    },

    async codexPlugin(command) {
      if (command === null) return pluginProbe('not_configured');
      return answers.get('codex plugins', command, () =>
        ask(command, ['plugin', 'list', '--json'], listLimits).then(parseCodexPluginList, () => brokenPluginProbe),
      );
    },

    async dshPlugin(command) {
      if (command === null) return pluginProbe('not_configured');
      return answers.get('dsh plugins', command, () =>
        ask(command, dshPluginList, listLimits).then(
          parseDshPluginList,
          (error): PluginProbe =>
            isPnpmMissingError(error) ? pluginProbe('broken', 'DEPENDENCY_UNAVAILABLE') : brokenPluginProbe,
        ),
      );
    },

    qwenWorkSoftware: () => answers.get('qwenwork', qwenWork.program, () => probeDesktopSoftware(qwenWork, tools)),
    workBuddySoftware: () => answers.get('workbuddy', workBuddy.program, () => probeDesktopSoftware(workBuddy, tools)),
    processCommands: () => listProcessCommands(tools, platform),
    dshWeb: () => probeDshWebPort(),
    now: () => clock.now(),
    ...others,
    qwenWorkPlugin: () => answers.get('qwenwork plugins', qwenWork.program, others.qwenWorkPlugin),
  };
}

/** DeepSeek Harness manages its plugins with pnpm, which is not always there. */
export function isPnpmMissingError(error: unknown): boolean {
  const said = error instanceof ToolError ? [error.complaints, error.output] : [];
  return [String(error), ...said].some((text) => /pnpm not found on PATH/i.test(text));
}
