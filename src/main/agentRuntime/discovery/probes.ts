import { existsSync } from 'node:fs';
import type { Clock } from '../../../shared/clock.ts';
import type { AgentRuntimeId } from '../../../shared/values.ts';
import type { OutsideTools } from '../../base/outsideTools.ts';
import {
  brokenPluginProbe,
  missingSoftwareProbe,
  type PluginProbe,
  pluginProbe,
  type SoftwareProbe,
} from '../adapter.ts';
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
import { listProcessCommands } from './processes.ts';
import { RememberedAnswers } from './rememberedAnswers.ts';
import type { DiscoveryProbes } from './scanner.ts';

const versionLimits = { timeLimitMs: 5000, outputLimitBytes: 65_536 };

interface ProbesGiven {
  machine: Machine;
  tools: Pick<OutsideTools, 'run' | 'groups'>;
  resolveCommand: ResolveCommand;
  clock: Pick<Clock, 'now'>;
  probePlugin: (runtime: AgentRuntimeId) => Promise<PluginProbe>;
  /** Probes that a test run uses instead of those below. */
  standIns: Partial<DiscoveryProbes>;
}

/** Processes, port and files are looked at each time; of the tools, which cost much more, the last answers are kept. */
export function defaultDiscoveryProbes(
  given: ProbesGiven,
): DiscoveryProbes & { askToolsAnew(runtime?: AgentRuntimeId): void } {
  const { machine, tools, resolveCommand, clock, probePlugin, standIns } = given;
  const { platform } = machine;
  const answers = new RememberedAnswers(clock);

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
          askCommand(given, command, ['--version'], versionLimits).then(versionText, () => null),
        );
        return { availability: 'detected', version, command };
      } catch (error) {
        const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
        return { ...missingSoftwareProbe, availability: isMissing ? 'not_found' : 'unknown' };
      }
    },

    async plugin(runtime, command) {
      const probe = () => probePlugin(runtime).catch(() => brokenPluginProbe);
      // WorkBuddy's settings can contain our hooks without WorkBuddy, and reading them costs next to nothing.
      if (runtime === 'workbuddy') return probe();
      return command === null ? pluginProbe('not_configured') : answers.get(`${runtime} plugins`, command, probe);
    },

    qwenWorkSoftware: () => answers.get('qwenwork', qwenWork.program, () => probeDesktopSoftware(qwenWork, tools)),
    workBuddySoftware: () => answers.get('workbuddy', workBuddy.program, () => probeDesktopSoftware(workBuddy, tools)),
    processCommands: () => listProcessCommands(tools, platform),
    dshWeb: () => probeDshWebPort(),
    now: () => clock.now(),
    ...standIns,
  };
}
