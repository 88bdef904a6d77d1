import { join } from 'node:path';
import type { UtilityProcess, UtilityProcesses } from '../../../shell/desktop.ts';
import type { Environment } from '../../base/userEnvironment.ts';

const inherited = ['LANG', 'LC_ALL', 'TZ'];

/** Starts the process of a plugin, which can read its own package and touch nothing else on the disk. */
export class ExternalPluginProcessSpawner {
  readonly #processes: Pick<UtilityProcesses, 'fork'>;
  readonly #environment: Environment;

  constructor(processes: Pick<UtilityProcesses, 'fork'>, environment: Environment = process.env) {
    this.#processes = processes;
    this.#environment = environment;
  }

  spawn(given: { hostEntryPath: string; packageDirectory: string; pluginId: string }): UtilityProcess {
    const { hostEntryPath, packageDirectory, pluginId } = given;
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
