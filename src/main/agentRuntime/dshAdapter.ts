import { lstatSync, readFileSync, unlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { type DshWebPetId, dshPluginName, isDshWebPetId, legacyDshPluginName } from '../../shared/dshBridge.ts';
import { asRecord, parseJson } from '../../shared/json.ts';
import { type OutsideTools, ToolError, type ToolRun } from '../base/outsideTools.ts';
import { statusOf } from '../base/realFile.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import { mendSwap, swapFolder } from '../base/swapFolder.ts';
import {
  type AgentConnectionResult,
  type AgentRuntimeAdapter,
  agentRuntimeError,
  brokenPluginProbe,
  loggedReasonOf,
  type PluginProbe,
  pluginProbe,
} from './adapter.ts';
import { askCommand, type Machine, type ResolveCommand, versionText } from './commandLookup.ts';
import {
  checkDshPluginBundle,
  type DshPrograms,
  ensureDshBridgeToken,
  readDshSelectedPetId,
  writeDshPluginBundle,
} from './dshBundle.ts';
import { DshHeartbeat, type DshHeartbeatGiven } from './dshHeartbeat.ts';
import { integrations } from './integrations.ts';

const limits = {
  version: { timeLimitMs: 5000, outputLimitBytes: 1_048_576 },
  change: { timeLimitMs: 60_000, outputLimitBytes: 1_048_576 },
  list: { timeLimitMs: 10_000, outputLimitBytes: 1_048_576 },
};

/** An earlier plugin under another name. The version makes it one that can be updated. */
const legacyPlugin: PluginProbe = { ...pluginProbe('installed'), installedVersion: '0.0.0-legacy' };

/** A profile of DeepSeek Harness with the packages that are installed in it, by name. */
interface Profile {
  path: string;
  dependencies: Record<string, unknown>;
  unsavedDependencies: Record<string, unknown>;
}

export interface DshAdapterGiven extends DshHeartbeatGiven {
  /** DeepSeek Harness links to this folder, and does not start without it. */
  bundleDirectory: string;
  petResourceRoot: () => string;
  readPrograms: () => DshPrograms;
  machine: Machine;
  tools: Pick<OutsideTools, 'run'>;
  resolveCommand: ResolveCommand;
}

/** Links DeepSeek Harness: installs our plugin in its server and page, and keeps in contact with it. */
export class DshAdapter implements AgentRuntimeAdapter {
  readonly #given: DshAdapterGiven;
  readonly #heartbeat: DshHeartbeat;
  /** Two changes of the plugin at once would leave half of each. */
  readonly #changes = new SerialQueue();

  constructor(given: DshAdapterGiven) {
    this.#given = given;
    this.#heartbeat = new DshHeartbeat(given);
    try {
      mendSwap(given.bundleDirectory);
    } catch {
      // The next installation reports what is wrong with the folder.
    }
  }

  install(): Promise<AgentConnectionResult> {
    return this.#link();
  }

  update(): Promise<AgentConnectionResult> {
    return this.#link();
  }

  async installPet(petId: string): Promise<AgentConnectionResult> {
    if (!isDshWebPetId(petId)) throw new Error('DSH_WEB_PET_INVALID');
    return this.#link(petId);
  }

  resume(): Promise<AgentConnectionResult> {
    return this.#connect(async () => {});
  }

  async pause(): Promise<void> {
    this.#heartbeat.stop();
  }

  async selfTest(): Promise<void> {
    checkDshPluginBundle(this.#given.bundleDirectory);
  }

  uninstall(): Promise<void> {
    this.#heartbeat.stop();
    return this.#changes.run(async () => {
      const command = this.#given.resolveCommand('dsh');
      await this.#remove(command, dshPluginName);
      await this.#removeLegacy(command);
    });
  }

  async probePlugin(): Promise<PluginProbe> {
    try {
      return this.#look(await this.#profiles(this.#given.resolveCommand('dsh')));
    } catch (error) {
      if (isPnpmMissingError(error)) return pluginProbe('broken', 'DEPENDENCY_UNAVAILABLE');
      throw error;
    }
  }

  async shutdown(): Promise<void> {
    this.#heartbeat.stop();
  }

  #look([profile]: readonly Profile[]): PluginProbe {
    const { dependencies = {}, unsavedDependencies = {} } = profile ?? {};
    const isLegacy = legacyDshPluginName in dependencies || legacyDshPluginName in unsavedDependencies;
    const entry = asRecord(dependencies[dshPluginName]);
    if (!entry) return isLegacy ? legacyPlugin : pluginProbe('not_configured');
    if (typeof entry.path !== 'string') return brokenPluginProbe;
    const manifest = asRecord(parseJson(readFileSync(join(entry.path, 'package.json'), 'utf8')));
    const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
    const installedVersion = textOrNull(manifest?.version);
    const { pluginVersion, capabilityDigest } = integrations.dsh;
    const isCurrent = installedVersion === pluginVersion;
    return {
      ...pluginProbe('installed'),
      installedVersion: isLegacy && isCurrent ? legacyPlugin.installedVersion : installedVersion,
      capabilityDigest:
        textOrNull(asRecord(manifest?.vantrel)?.capabilityDigest) ?? (isCurrent ? capabilityDigest : null),
      isElsewhere: !isSamePath(entry.path, this.#given.bundleDirectory, this.#given.machine.platform),
    };
  }

  #link(petId?: DshWebPetId): Promise<AgentConnectionResult> {
    return this.#connect((command) =>
      this.#changes.run(async () => {
        await this.#installBundle(command, petId);
        await this.#removeLegacy(command);
      }),
    );
  }

  async #connect(prepare: (command: string) => Promise<void>): Promise<AgentConnectionResult> {
    const { stops } = this.#heartbeat;
    const command = this.#given.resolveCommand('dsh');
    const version = versionText(await this.#run(command, ['--version'], limits.version));
    await prepare(command);
    const connected = await this.#heartbeat.exchange();
    // If it was paused meanwhile, it stays paused.
    if (stops === this.#heartbeat.stops) this.#heartbeat.start();
    return { version, connected };
  }

  /** DeepSeek Harness always finds a complete plugin, the old or the new one, also after a crash. */
  async #installBundle(command: string, petId?: DshWebPetId): Promise<void> {
    const { bundleDirectory, petResourceRoot, readPrograms, tokenPath } = this.#given;
    const isFirst = statusOf(bundleDirectory) === undefined;
    let failure: unknown;
    const build = (folder: string) => {
      try {
        ensureDshBridgeToken(tokenPath);
        const chosen = petId ?? readDshSelectedPetId(bundleDirectory);
        writeDshPluginBundle(folder, { petId: chosen, petResourceRoot: petResourceRoot(), programs: readPrograms() });
      } catch (error) {
        // The ENOENT of a file of ours would be shown as a missing `dsh`.
        throw agentRuntimeError('START_FAILED', loggedReasonOf(error) ?? undefined);
      }
    };
    const settle = async () => {
      try {
        await this.#plugin(command, 'add', bundleDirectory);
      } catch (error) {
        failure = error;
        // It may still be registered, and DeepSeek Harness does not start without a registered folder: keep it.
        if (isFirst && !(await this.#isRemoved(command, dshPluginName))) return;
        throw error;
      }
    };
    await swapFolder(bundleDirectory, build, { settle });
    if (failure) throw failure;
  }

  #isRemoved(command: string, name: string): Promise<boolean> {
    return this.#remove(command, name).then(
      () => true,
      () => false,
    );
  }

  /** Throws only when the package is still there, or may be. */
  async #remove(command: string, name: string): Promise<void> {
    try {
      await this.#plugin(command, 'remove', name);
    } catch (error) {
      const profiles = await this.#profiles(command).catch(() => undefined);
      if (!profiles || profiles.some(({ dependencies }) => name in dependencies)) throw error;
    }
  }

  async #removeLegacy(command: string): Promise<void> {
    try {
      for (const { path, dependencies, unsavedDependencies } of await this.#profiles(command)) {
        if (legacyDshPluginName in dependencies) await this.#plugin(command, 'remove', legacyDshPluginName);
        const link = join(path, 'node_modules', ...legacyDshPluginName.split('/'));
        if (unsavedDependencies[legacyDshPluginName] && lstatSync(link).isSymbolicLink()) unlinkSync(link);
      }
    } catch {
      // An old package that stays does no harm.
    }
  }

  async #profiles(command: string): Promise<Profile[]> {
    const words = ['plugin', '--profile', 'web', 'list', '--depth', '0', '--json'];
    const list: unknown = JSON.parse(await this.#run(command, words, limits.list));
    if (!Array.isArray(list)) throw new Error('DSH_PLUGIN_LIST_INVALID');
    return list.map(asRecord).flatMap((profile) => {
      if (typeof profile?.path !== 'string') return [];
      const { path, dependencies, unsavedDependencies } = profile;
      return [
        { path, dependencies: asRecord(dependencies) ?? {}, unsavedDependencies: asRecord(unsavedDependencies) ?? {} },
      ];
    });
  }

  async #plugin(command: string, ...words: string[]): Promise<void> {
    try {
      await this.#run(command, ['plugin', '--profile', 'web', ...words], limits.change);
    } catch (error) {
      if (!isPnpmMissingError(error)) throw error;
      throw agentRuntimeError('DEPENDENCY_UNAVAILABLE', 'DSH_PLUGIN_DEPENDENCY_UNAVAILABLE');
    }
  }

  #run(command: string, words: readonly string[], limits: ToolRun): Promise<string> {
    return askCommand(this.#given, command, words, limits);
  }
}

/** DeepSeek Harness manages its plugins with pnpm, which is not always there. */
function isPnpmMissingError(error: unknown): boolean {
  const said = error instanceof ToolError ? [error.complaints, error.output] : [];
  return [String(error), ...said].some((text) => /pnpm not found on PATH/i.test(text));
}

function isSamePath(a: string, b: string, platform: NodeJS.Platform): boolean {
  const [one, other] = [resolve(a), resolve(b)];
  return platform === 'win32' ? one.toLowerCase() === other.toLowerCase() : one === other;
}
