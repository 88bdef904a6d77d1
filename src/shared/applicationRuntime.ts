/** The linked applications: the state of their integrations, and their latest event. */

import type { OverviewActionResult } from './overviewAction.ts';

export const applicationRuntimeIds = [
  'vscode',
  'jetbrains',
  'terminal',
  'browser',
  'obsidian',
  'blender',
  'wps',
] as const;
export type ApplicationRuntimeId = (typeof applicationRuntimeIds)[number];

export type ApplicationOutcome = 'succeeded' | 'failed' | 'cancelled' | 'unknown';

export type ApplicationRuntimeErrorCode =
  | 'SOFTWARE_NOT_FOUND'
  | 'UNSUPPORTED_VERSION'
  | 'INTEGRATION_NOT_INSTALLED'
  | 'SELF_TEST_FAILED'
  | 'INVALID_EVENT'
  | 'INSTALL_FAILED'
  | 'UPDATE_FAILED'
  | 'UNINSTALL_FAILED'
  | 'OPEN_FAILED'
  /** A file or plugin that is not ours already has our package's name. */
  | 'NAME_TAKEN'
  | 'NO_PERMISSION'
  | 'DISK_FULL';

/** The latest event of all applications. */
export interface ApplicationActivitySignal {
  eventId: string;
  application: ApplicationRuntimeId;
  sessionId: string;
  eventType: string;
  outcome: ApplicationOutcome | null;
  activity: 'running' | 'ready' | 'blocked' | 'idle';
}

export interface ApplicationRuntimeStatus {
  application: ApplicationRuntimeId;
  availability: 'detected' | 'not_found';
  integration: 'installed' | 'not_installed' | 'broken';
  instance: 'not_running' | 'running' | 'stale';
  eventHealth: 'invalid' | 'never_seen' | 'healthy' | 'stale';
  detectedVersion: string | null;
  installedExtensionVersion: string | null;
  expectedExtensionVersion: string;
  activeSessionCount: number;
  lastCheckedAt: string;
  lastEventAt: string | null;
  errorCode: ApplicationRuntimeErrorCode | null;
  detectedProduct: string | null;
  detectedBuild: string | null;
  compatible: boolean;
  /** The integration was changed while the application ran, which still uses the old one. */
  restartRequired: boolean;
}

export interface ApplicationRuntimeOverview extends Record<ApplicationRuntimeId, ApplicationRuntimeStatus> {
  schemaVersion: 1;
  activitySignal: ApplicationActivitySignal | null;
}

export type ApplicationActionResult = OverviewActionResult<ApplicationRuntimeOverview, ApplicationRuntimeErrorCode>;
