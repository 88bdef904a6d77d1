import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { UtilityProcess, UtilityProcesses } from '../../../shell/desktop.ts';
import type { Environment } from '../../base/userEnvironment.ts';

const inherited = ['LANG', 'LC_ALL', 'TZ'];

interface Wanted {
  hostEntryPath: string;
  packageDirectory: string;
  pluginId: string;
}

/** Starts the process of a plugin, which can read its own package and touch nothing else on the disk. */
export class ExternalPluginProcessSpawner {
  readonly #processes: Pick<UtilityProcesses, 'fork'>;
  readonly #environment: Environment;
  /** Processes that no plugin has taken yet, by the real path of the package. */
  readonly #prepared = new Map<string, UtilityProcess>();

  constructor(processes: Pick<UtilityProcesses, 'fork'>, environment: Environment = process.env) {
    this.#processes = processes;
    this.#environment = environment;
  }

  /** Starts the process for a plugin that will be started soon. None of the plugin's code runs before that. */
  prepare(wanted: Wanted): void {
    const packageDirectory = realpathSync(wanted.packageDirectory);
    if (this.#prepared.has(packageDirectory)) return;
    this.#prepared.set(packageDirectory, this.#fork({ ...wanted, packageDirectory }));
  }

  /** Ends the processes that no plugin has taken. */
  dismiss(): void {
    for (const process of this.#prepared.values()) process.kill();
    this.#prepared.clear();
  }

  spawn(wanted: Wanted): UtilityProcess {
    const prepared = this.#prepared.get(wanted.packageDirectory);
    this.#prepared.delete(wanted.packageDirectory);
    return prepared?.pid === undefined ? this.#fork(wanted) : prepared;
  }

  #fork({ hostEntryPath, packageDirectory, pluginId }: Wanted): UtilityProcess {
    const env: Record<string, string> = { VANTREL_PLUGIN_HOST: '1' };
    for (const name of inherited) {
      const value = this.#environment[name];
      if (value) env[name] = value;
    }
    return this.#processes.fork(hostEntryPath, [], {
      serviceName: `Vantrel Plugin ${pluginId}`,
      cwd: packageDirectory,
      env,
      execArgv: [
        '--permission',
        `--allow-fs-read=${packageDirectory}`,
        `--allow-fs-read=${join(packageDirectory, '*')}`,
        '--no-addons',
        '--no-global-search-paths',
        '--disable-proto=throw',
        '--disable-sigusr1',
      ],
    });
  }
}
