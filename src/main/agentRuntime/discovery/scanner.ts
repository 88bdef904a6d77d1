import { z } from 'zod';
import {
  type AgentInstanceState,
  type AgentRuntimeDiscovery,
  agentEventHealths,
  agentInstanceStates,
  agentIntegrationStates,
  agentRuntimeErrorCodes,
  agentSoftwareAvailabilities,
} from '../../../shared/agentRuntime.ts';
import {
  type AgentRuntimeId,
  type AgentSourceId,
  agentRuntimeIds,
  agentSourceIds,
  runtimeForTarget,
} from '../../../shared/values.ts';
import type { PluginProbe, SoftwareProbe } from '../adapter.ts';
import type { DshWebPort } from '../dshWeb.ts';
import { timestamp } from '../events.ts';
import { integrations } from '../integrations.ts';
import { isCodexAppProcess, isCodexCliProcess, isQwenWorkProcess, isWorkBuddyProcess } from './processes.ts';
import { type DiscoveryContext, deriveTargetStatus, type TargetFindings } from './targetStatus.ts';

/** What the scanner asks the machine. None of these rejects. */
export interface DiscoveryProbes {
  codexApp(): Promise<SoftwareProbe>;
  runtimeCommand(name: 'codex' | 'dsh'): Promise<SoftwareProbe>;
  qwenWorkSoftware(): Promise<SoftwareProbe>;
  workBuddySoftware(): Promise<SoftwareProbe>;
  /** `command` is the agent's own program, if there is one. */
  plugin(runtime: AgentRuntimeId, command: string | null): Promise<PluginProbe>;
  processCommands(): Promise<string[]>;
  dshWeb(): Promise<DshWebPort>;
  now(): number;
}

const version = z.string().min(1).max(80);
const targetStatus = z.strictObject({
  target: z.enum(agentSourceIds),
  availability: z.enum(agentSoftwareAvailabilities),
  integration: z.enum(agentIntegrationStates),
  instance: z.enum(agentInstanceStates),
  eventHealth: z.enum(agentEventHealths),
  detectedVersion: version.nullable(),
  installedPluginVersion: version.nullable(),
  expectedPluginVersion: version,
  loadedPluginVersions: z.array(version).max(16),
  ownership: z.enum(['user_owned', 'vantrel_managed']),
  lastCheckedAt: timestamp,
  lastEventAt: timestamp.nullable(),
  errorCode: z.enum(agentRuntimeErrorCodes).nullable(),
});
const agentRuntimeDiscovery: z.ZodType<AgentRuntimeDiscovery> = z.strictObject({
  schemaVersion: z.literal(3),
  scannedAt: timestamp,
  targets: z
    .array(targetStatus)
    .length(agentSourceIds.length)
    .refine((targets) => new Set(targets.map(({ target }) => target)).size === targets.length, {
      message: 'discovery targets must be unique',
    }),
});

/** Stands for the result until the first scan is done. */
export function initialDiscoverySnapshot(now: number): AgentRuntimeDiscovery {
  const at = new Date(now).toISOString();
  return {
    schemaVersion: 3,
    scannedAt: at,
    targets: agentSourceIds.map((target) => ({
      target,
      availability: 'unknown',
      integration: 'not_configured',
      instance: 'offline',
      eventHealth: 'inactive',
      detectedVersion: null,
      installedPluginVersion: null,
      expectedPluginVersion: integrations[runtimeForTarget(target)].pluginVersion,
      loadedPluginVersions: [],
      ownership: 'user_owned',
      lastCheckedAt: at,
      lastEventAt: null,
      errorCode: null,
    })),
  };
}

const dshInstance: Readonly<Record<DshWebPort, AgentInstanceState>> = {
  dsh: 'online',
  occupied: 'conflict',
  available: 'stopped',
};

/** Finds out which agents are installed, whether our plugin is in them, and whether they run. */
export class AgentRuntimeDiscoveryScanner {
  readonly #probe: DiscoveryProbes;

  constructor(probe: DiscoveryProbes) {
    this.#probe = probe;
  }

  /** Throws only when the result does not fit its schema. */
  async scan(context: DiscoveryContext): Promise<AgentRuntimeDiscovery> {
    const probe = this.#probe;
    const [codexApp, codexCli, dsh, qwenWork, workBuddy, processes, dshWeb] = await Promise.all([
      probe.codexApp(),
      probe.runtimeCommand('codex'),
      probe.runtimeCommand('dsh'),
      probe.qwenWorkSoftware(),
      probe.workBuddySoftware(),
      probe.processCommands(),
      probe.dshWeb(),
    ]);
    const commands: Record<AgentRuntimeId, string | null> = {
      codex: codexCli.command ?? codexApp.command,
      dsh: dsh.command,
      qwenwork: qwenWork.command,
      workbuddy: workBuddy.command,
    };
    const probed = agentRuntimeIds.map(async (id) => [id, await probe.plugin(id, commands[id])] as const);
    const plugins = new Map(await Promise.all(probed));
    const now = probe.now();
    const runs = (isOne: (line: string) => boolean): AgentInstanceState =>
      processes.some(isOne) ? 'online' : 'stopped';
    const codexAppRuns = runs(isCodexAppProcess);
    const isAmbiguous = codexApp.availability === 'multiple' && codexAppRuns === 'online';
    const found: Record<AgentSourceId, Pick<TargetFindings, 'software' | 'instance'>> = {
      codex_app: { software: codexApp, instance: isAmbiguous ? 'conflict' : codexAppRuns },
      codex_cli: { software: codexCli, instance: runs(isCodexCliProcess) },
      dsh_web: { software: dsh, instance: dshInstance[dshWeb] },
      qwenwork_desktop: { software: qwenWork, instance: runs(isQwenWorkProcess) },
      workbuddy_desktop: { software: workBuddy, instance: runs(isWorkBuddyProcess) },
    };
    const targets = agentSourceIds.map((target) => {
      const plugin = plugins.get(runtimeForTarget(target))!;
      return deriveTargetStatus({ ...found[target], plugin, target, context, now });
    });
    return agentRuntimeDiscovery.parse({ schemaVersion: 3, scannedAt: new Date(now).toISOString(), targets });
  }
}
