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
  /** "broken" when our files are there, but incomplete or changed. */
  | 'integration'
  | 'installedExtensionVersion'
>;

/** For an application that is not installed. */
export const emptyApplicationDiscovery: ApplicationDiscovery = {
  availability: 'not_found',
  detectedVersion: null,
  detectedProduct: null,
  detectedBuild: null,
  compatible: true,
  integration: 'not_installed',
  installedExtensionVersion: null,
};

/** Links one application: installs our package in it, and opens it. Its only state is what lies on disk. */
export interface ApplicationRuntimeAdapter {
  readonly runtimeId: ApplicationRuntimeId;
  /** Version of the package that it installs. */
  readonly expectedExtensionVersion: string;
  /** Tells where our package lies from now on. Throws for a relative path. */
  setResourcePath(path: string): void;
  /** Resolves to what is there afterwards, or null for "open". Only "probe" never rejects. */
  invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null>;
}

/** Leads the events of one application through its plugin, which passes them on to the consumer. */
export interface ApplicationEventRouter {
  setEventConsumer(consumer: ((event: ApplicationRuntimeEvent) => boolean) | null): void;
  /** The consumer is called at once with whether the application's plugin runs, and at every change. */
  setIngressConsumer(consumer: ((isActive: boolean) => void) | null): void;
  /** Resolves to whether the event was applied. */
  routeEvent(event: ApplicationRuntimeEvent): Promise<boolean>;
}
