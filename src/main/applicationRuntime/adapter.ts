import type { ApplicationRuntimeId, ApplicationRuntimeStatus } from '../../shared/applicationRuntime.ts';
import type { ApplicationRuntimeEvent } from './events.ts';

export type ApplicationAdapterAction = 'install' | 'update' | 'probe' | 'self-test' | 'uninstall' | 'open';

/** What an adapter found on the machine. */
export type ApplicationDiscovery = Pick<
  ApplicationRuntimeStatus,
  | 'availability'
  | 'detectedVersion'
  | 'detectedProduct'
  | 'detectedBuild'
  /** Whether the application can take the integration. */
  | 'compatible'
  /** Broken: something of ours is there and does not fit. */
  | 'integration'
  | 'installedExtensionVersion'
>;

/** No such application, and nothing of ours. */
export const emptyApplicationDiscovery: ApplicationDiscovery = {
  availability: 'not_found',
  detectedVersion: null,
  detectedProduct: null,
  detectedBuild: null,
  compatible: true,
  integration: 'not_installed',
  installedExtensionVersion: null,
};

/** Links one application: puts a small package into it, and opens it. It keeps no state but what lies on the disk. */
export interface ApplicationRuntimeAdapter {
  readonly runtimeId: ApplicationRuntimeId;
  /** Of the package that it installs. */
  readonly expectedExtensionVersion: string;
  /** Where the package lies from now on. Fails for a path that is not absolute. */
  setResourcePath(path: string): void;
  /** A probe never fails. Every action but "open" answers what is there afterwards; any failure rejects. */
  invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null>;
}

/** Takes the events of one application in place of the manager, and leads them back to its consumer. */
export interface ApplicationEventRouter {
  setEventConsumer(consumer: ((event: ApplicationRuntimeEvent) => boolean) | null): void;
  /** Says at once whether the application's plugin is there, and every change from then on. */
  setIngressConsumer(consumer: ((isActive: boolean) => void) | null): void;
  /** Answers whether the event was applied. */
  routeEvent(event: ApplicationRuntimeEvent): Promise<boolean>;
}
