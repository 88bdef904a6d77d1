import { isAbsolute } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import type { ApplicationAdapterAction, ApplicationDiscovery, ApplicationRuntimeAdapter } from './adapter.ts';
import { AdapterError } from './adapterError.ts';

/** State of our package in an application. */
export type FoundIntegration = Pick<ApplicationDiscovery, 'integration' | 'installedExtensionVersion'>;

export const notInstalled: FoundIntegration = { integration: 'not_installed', installedExtensionVersion: null };
export const brokenIntegration: FoundIntegration = { integration: 'broken', installedExtensionVersion: null };

export interface PackageAdapterGiven {
  /** Our package for the application, as it comes with this build: a folder or an archive. */
  resource: string;
  homeDirectory: string;
  platform: NodeJS.Platform;
  disk?: Disk;
}

/** Base of all adapters, which install a package of ours in an application. */
export abstract class PackageAdapter<Given extends PackageAdapterGiven> implements ApplicationRuntimeAdapter {
  abstract readonly runtimeId: ApplicationRuntimeId;
  abstract readonly expectedExtensionVersion: string;
  protected readonly given: Given;
  protected readonly disk: Disk;
  protected resource: string;
  readonly #packageName: string;

  /** `application` and `kind` name the package in errors. `folders` are those in which the adapter keeps its own files. */
  constructor(given: Given, application: string, kind: string, folders: readonly string[] = []) {
    if (![given.resource, ...folders].every((path) => isAbsolute(path))) {
      throw new AdapterError(`${application} integration paths must be absolute`);
    }
    this.given = given;
    this.disk = given.disk ?? systemDisk;
    this.resource = given.resource;
    this.#packageName = `${application} ${kind}`;
  }

  setResourcePath(path: string): void {
    if (!isAbsolute(path)) throw new AdapterError(`${this.#packageName} path must be absolute`);
    this.resource = path;
  }

  abstract invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null>;
}
