import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { afterAll, afterEach, beforeAll } from 'vitest';
import type { UtilityProcess } from '../../../shell/desktop.ts';
import { bubblewrap } from '../../../shell/linux/bubblewrap.ts';
import { serviceProcessesBehind, type Wall } from '../../../shell/serviceProcesses.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { PluginCapabilityError } from '../base/pluginError.ts';
import { type ExamplePackage, examplePackage, pluginId } from './examplePackage.fixture.ts';
import { ExternalPluginHost, type ExternalPluginHostFailure } from './externalHost.ts';
import { capabilityMethods } from './hostProtocol.ts';
import { ExternalPluginProcessSpawner } from './processSpawner.ts';

const [command = '', ...rest] = bubblewrap(['true'], []);
const isWallPossible = spawnSync(command, rest).status === 0;

/**
 * What a plugin can be shut in by: Node's permissions alone or, unless this system forbids it, the system's wall as
 * well.
 */
export const surroundings: [name: string, wall?: Wall][] = [
  ['permissions alone'],
  ...(isWallPossible ? [['the wall', bubblewrap] satisfies [string, Wall]] : []),
];

interface RunningPlugin extends Omit<ExamplePackage, 'main'> {
  timeoutMs?: number;
  wall?: Wall | undefined;
  /** Text of a program that runs in place of the real one. */
  program?: string;
}

/** Starts plugins in real processes, with a stand-in for the application. To be called once in a test file. */
export function runPlugins(pluginProgram: BuildOptions) {
  const folder = temporaryFolder({ until: afterAll });
  const hostEntryPath = join(folder, 'host.mjs');
  beforeAll(() => build({ ...pluginProgram, outfile: hostEntryPath }));

  const hosts: ExternalPluginHost[] = [];
  afterEach(() => Promise.all(hosts.splice(0).map((host) => host.terminateForSafety('INVALID_STATE'))));

  /** `told`: the calls that the plugin has made. */
  function hostOf(main: string | Uint8Array, options: RunningPlugin = {}) {
    const told: unknown[][] = [];
    const failures: ExternalPluginHostFailure[] = [];
    let started: UtilityProcess | undefined;
    const answer =
      (method: string) =>
      async (...given: unknown[]) => {
        told.push([method, ...given]);
        if (method === 'launchProcess') throw new PluginCapabilityError('PERMISSION_DENIED', pluginId, 'No');
        if (method === 'readGrantedFile') return Uint8Array.of(1, 2, 255);
        if (method === 'request') return { status: 200, body: Uint8Array.of(7), finalUrl: 'https://example.com/' };
        return method.startsWith('invoke') ? { said: given[0] } : undefined;
      };
    const scope = Object.fromEntries(capabilityMethods.map((method) => [method, answer(method)]));
    const ownProgram = join(folder, `${randomUUID()}.mjs`);
    if (options.program) writeFileSync(ownProgram, options.program);
    const host = new ExternalPluginHost({
      installed: examplePackage(folder, { ...options, main }),
      hostEntryPath: options.program ? ownProgram : hostEntryPath,
      processSpawner: {
        spawn(given) {
          started = new ExternalPluginProcessSpawner(serviceProcessesBehind(() => options.wall)).spawn(given);
          return started;
        },
      },
      capabilityBroker: { scope: () => scope as never },
      onFailure: (failure) => failures.push(failure),
      timeoutMs: options.timeoutMs ?? 10_000,
    });
    hosts.push(host);
    return { host, told, failures, isGone: () => started?.pid === undefined };
  }
  return { folder, hostEntryPath, hostOf };
}
