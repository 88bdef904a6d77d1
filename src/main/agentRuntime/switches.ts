import { isAbsolute, join } from 'node:path';
import type { Environment } from '../base/userEnvironment.ts';
import type { SoftwareProbe } from './adapter.ts';
import type { CodexMarketplaceSource } from './codexPlugin.ts';
import { type CommandName, type Machine, type ResolveCommand, resolveRuntimeCommand } from './commandLookup.ts';
import { dshWebPort, probeDshWebPort } from './dshWeb.ts';

const trimmed = (value: string | undefined) => value?.trim() || undefined;

/** Marketplace from which the user wants Codex to install our plugin. Undefined for the one that we write. */
export function codexPluginOptionsFromEnv(environment: Environment): CodexMarketplaceSource | undefined {
  const source = trimmed(environment.VANTREL_CODEX_MARKETPLACE_SOURCE);
  return source ? { source, ref: trimmed(environment.VANTREL_CODEX_MARKETPLACE_REF) ?? null } : undefined;
}

/** Folders that agents use as well. A test run has its own, to leave the home folder alone. */
export function agentFolders(given: { home: string; userData: string; isTestRun: boolean }) {
  const { home, userData, isTestRun } = given;
  return {
    /** Stands for the home folder: agents have their settings in it, and we the programs that they call. */
    integrationHome: isTestRun ? join(userData, 'agent-runtime-home') : home,
    outbox: isTestRun ? join(userData, 'agent-runtime-outbox') : join(home, '.vantrel-pal/agent-runtime-outbox'),
  };
}

/** Agents that a test run uses instead of those on the machine. */
export function agentStandIns(switches: Environment, machine: Machine, executable: string) {
  const commandFrom = (name: string) => {
    const command = trimmed(switches[name]);
    if (command && !isAbsolute(command)) throw new Error(`${name} 必须是绝对路径`);
    return command;
  };
  const commands: Record<CommandName, string | undefined> = {
    codex: commandFrom('VANTREL_E2E_CODEX_COMMAND'),
    dsh: commandFrom('VANTREL_E2E_DSH_COMMAND'),
  };
  const resolveCommand: ResolveCommand = (name) => commands[name] ?? resolveRuntimeCommand(name, machine);

  const detected = (command: string, version: string) => async (): Promise<SoftwareProbe> => ({
    availability: 'detected',
    version,
    command,
  });
  const qwenWork = commandFrom('VANTREL_E2E_QWENWORK_COMMAND');
  const workBuddy = trimmed(switches.VANTREL_E2E_WORKBUDDY_VERSION);
  const dshPort = Number(switches.VANTREL_E2E_DSH_PORT) || dshWebPort;
  return {
    resolveCommand,
    dshPort,
    software: {
      dshWeb: () => probeDshWebPort(dshPort),
      ...(qwenWork && {
        qwenWorkSoftware: detected(qwenWork, trimmed(switches.VANTREL_E2E_QWENWORK_VERSION) ?? '0.1.8-e2e'),
      }),
      ...(workBuddy && { workBuddySoftware: detected(executable, workBuddy) }),
    },
  };
}
