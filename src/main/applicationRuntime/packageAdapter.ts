import { isAbsolute } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import type { ApplicationAdapterAction, ApplicationDiscovery, ApplicationRuntimeAdapter } from './adapter.ts';
import { AdapterError } from './adapterError.ts';

/** State of our package in an application. */
export type FoundIntegration = Pick<ApplicationDiscovery, 'integration' | 'installedExtensionVersion'>;

export const notInstalled: FoundIntegration = { integration: 'not_installed', installedExtensionVersion: null };
export const brokenIntegration: FoundIntegration = { integration: 'broken', installedExtensionVersion: null };

/** What every adapter begins with: the package of ours that it puts into its application. */
export abstract class PackageAdapter implements ApplicationRuntimeAdapter {
  abstract readonly runtimeId: ApplicationRuntimeId;
  abstract readonly expectedExtensionVersion: string;
  protected resource: string;
  readonly #packageName: string;

  /** `application` and `kind` name the package where a path is refused. `folders`: where the adapter keeps its own files. */
  constructor(application: string, kind: string, resource: string, folders: readonly string[] = []) {
    if (![resource, ...folders].every((path) => isAbsolute(path))) {
      throw new AdapterError(`${application} integration paths must be absolute`);
    }
    this.resource = resource;
    this.#packageName = `${application} ${kind}`;
  }

  setResourcePath(path: string): void {
    if (!isAbsolute(path)) throw new AdapterError(`${this.#packageName} path must be absolute`);
    this.resource = path;
  }

  abstract invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null>;
}
