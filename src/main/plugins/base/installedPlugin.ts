import type { PluginManifest } from './manifest.ts';

/** A packed plugin as it lies on the disk, verified. */

/** The code that runs in a process of its own. */
export const mainEntry = 'payload/main.mjs';
/** The texts and buttons that it adds to windows. */
export const uiEntry = 'payload/ui.json';

export const uuidV4Pattern = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export interface InstalledPluginVersion {
  /** New for each installation, also of the same version. */
  readonly installId: string;
  readonly pluginId: string;
  readonly version: string;
  readonly packageSha256: string;
  readonly signerKeyId: string;
  readonly signerPublicKeySha256: string;
  readonly entrypoints: { readonly main?: typeof mainEntry; readonly ui?: typeof uiEntry };
  readonly packageDirectory: string;
  readonly manifest: PluginManifest;
}

export interface InstalledPluginSnapshot {
  readonly schemaVersion: 1;
  readonly pluginId: string;
  readonly generation: number;
  readonly current: InstalledPluginVersion;
  readonly previous: InstalledPluginVersion | null;
}

export interface PluginInstallResult {
  readonly status: 'installed' | 'unchanged';
  readonly pluginId: string;
  readonly version: string;
  readonly previousVersion: string | null;
  /** An error occurred on the way, but the version is installed. */
  readonly recovered: boolean;
  readonly snapshot: InstalledPluginSnapshot;
}

export interface PluginRollbackResult {
  readonly pluginId: string;
  readonly fromVersion: string;
  readonly version: string;
  readonly snapshot: InstalledPluginSnapshot;
}

export interface PluginUninstallResult {
  readonly pluginId: string;
  readonly version: string;
  readonly installId: string;
}
