import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { systemClock } from '../../shared/clock.ts';
import { CodexAdapter } from '../agentRuntime/codexAdapter.ts';
import { codexHookLauncherPath } from '../agentRuntime/codexLauncher.ts';
import type { Machine } from '../agentRuntime/commandLookup.ts';
import { defaultDiscoveryProbes } from '../agentRuntime/discovery/probes.ts';
import { AgentRuntimeDiscoveryScanner } from '../agentRuntime/discovery/scanner.ts';
import { DshAdapter } from '../agentRuntime/dshAdapter.ts';
import { AgentRuntimeLauncher } from '../agentRuntime/launcher.ts';
import { AgentRuntimeManager } from '../agentRuntime/manager.ts';
import { QwenWorkAdapter } from '../agentRuntime/qwenWorkAdapter.ts';
import { agentFolders, agentStandIns, codexPluginOptionsFromEnv } from '../agentRuntime/switches.ts';
import { WorkBuddyAdapter } from '../agentRuntime/workBuddyAdapter.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { userEnvironment } from '../base/userEnvironment.ts';
import type { Feature } from '../ports/handles.ts';
import type { Application } from './application.ts';
import { petIsDrawn } from './petIsDrawn.ts';

/** The user's coding agents, with an adapter for each that can be linked. */
export function connectAgentRuntime(application: Application): Feature<'agentRuntime'> {
  const { desktop, run, log } = application;
  const { app, shell } = desktop;
  const userDataDirectory = app.getPath('userData');
  const executable = app.getPath('exe');
  const scriptSwitches = Object.keys(app.scriptModeEnvironment);

  const tools = new OutsideTools({ environment: run.environment, switches: scriptSwitches });
  const machine: Machine = {
    platform: process.platform,
    home: app.getPath('home'),
    environment: userEnvironment(run.environment, scriptSwitches),
  };
  const folders = agentFolders({ home: machine.home, userData: userDataDirectory, isTestRun: run.isTest });
  const { resolveCommand, dshPort, software } = agentStandIns(run.testSwitches, machine, executable);
  const shared = { machine, tools, resolveCommand, clock: systemClock };

  const readProgram = (name: string) => readFileSync(join(app.getAppPath(), 'out/hooks', name), 'utf8');
  const ownFolder = (name: string) => join(userDataDirectory, 'agent-runtime', name);
  const hooks = {
    platform: machine.platform,
    runner: {
      executable,
      // In a test run the hooks of the agents write into the outbox of that run.
      switches: { ...app.scriptModeEnvironment, ...(run.isTest && { VANTREL_AGENT_RUNTIME_OUTBOX: folders.outbox }) },
    },
    readProgram: () => readProgram('lifecycle-hook.cjs'),
  };

  const codex = new CodexAdapter({
    ...shared,
    ...hooks,
    ownMarketplace: ownFolder('codex-marketplace'),
    userMarketplace: codexPluginOptionsFromEnv(run.environment),
    launcherPath: codexHookLauncherPath(folders.integrationHome, machine.platform),
  });
  const dsh = new DshAdapter({
    ...shared,
    bundleDirectory: ownFolder('dsh-plugin'),
    // The small pet's program is made for these. Those in the plugin for native pets can be missing, or newer.
    petResourceRoot: () => application.resources.bundledNativePets,
    readPrograms: () => ({ observer: readProgram('dsh-observer.js'), overlay: readProgram('dsh-pet.js') }),
    tokenPath: join(folders.integrationHome, '.vantrel-pal/agent-runtime-dsh-token'),
    port: dshPort,
    onBridgeLost: () => fromDsh().onBridgeLost(),
    onPetAction: (request) => fromDsh().onPetAction(request),
    onBridgeProof: (status) => fromDsh().onBridgeProof(status),
  });
  const qwenwork = new QwenWorkAdapter({
    ...hooks,
    tools,
    home: folders.integrationHome,
    marketplaceRoot: ownFolder('qwenwork-marketplace'),
    probeSoftware: () => probes.qwenWorkSoftware(),
  });
  const workbuddy = new WorkBuddyAdapter({
    ...hooks,
    home: folders.integrationHome,
    marketplaceRoot: ownFolder('workbuddy-marketplace'),
    probeSoftware: () => probes.workBuddySoftware(),
  });

  const { adapters, routers, dshCallbacks } = application.platform.agents({ codex, dsh, qwenwork, workbuddy });
  const fromDsh = () => dshCallbacks ?? manager.dshConsumers;

  const probes = defaultDiscoveryProbes({
    ...shared,
    // Codex and DeepSeek Harness are asked directly: answers through their plugins lack `errorCode` and `isElsewhere`.
    probePlugin: (runtime) => ({ ...adapters, codex, dsh })[runtime].probePlugin(),
    standIns: software,
  });
  const manager = new AgentRuntimeManager({
    userDataDirectory,
    outboxDirectory: folders.outbox,
    adapters,
    routers,
    scanner: new AgentRuntimeDiscoveryScanner(probes),
    askToolsAnew: (runtime) => probes.askToolsAnew(runtime),
    launcher: new AgentRuntimeLauncher({
      ...shared,
      userDataDirectory,
      openInBrowser: (url) => shell.openExternal(url),
    }),
    clock: systemClock,
    log,
    petIsDrawn: () => petIsDrawn(application),
  });
  return {
    answers: manager,
    // Not awaited: the first look for installed agents can take long.
    setReady: () =>
      void application.platform
        .complete()
        .then(() => manager.initialize())
        .catch((error) => log.logError('agentRuntime.startFailed', error)),
    setActive(isActive) {
      if (isActive) return;
      tools.close();
      return manager.shutdown();
    },
  };
}
