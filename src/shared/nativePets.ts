/** Our characters as pets of other programs. */

import type { OverviewActionResult } from './overviewAction.ts';
import type {
  CharacterId,
  NativePetInstallState,
  NativePetSelectionState,
  NativePetTarget,
  NativePetVerificationState,
} from './values.ts';

/** Ids of the pet packages, as other programs know them. */
export const nativePetIds = ['mossbell', 'brindelkit'] as const;
export type NativePetId = (typeof nativePetIds)[number];

export const characterOfNativePet = (petId: string): CharacterId => (petId === 'brindelkit' ? 'brindel' : 'mossbell');

export const nativePetErrorCodes = [
  'RESOURCE_MISSING',
  'RESOURCE_INVALID',
  'UNSAFE_INSTALLATION',
  'INSTALL_FAILED',
  'RESTORE_UNAVAILABLE',
  'RESTORE_FAILED',
  'NOT_READY',
  'EXPORT_CANCELLED',
  'EXPORT_FAILED',
] as const;
export type NativePetErrorCode = (typeof nativePetErrorCodes)[number];

export interface NativePetPackageSummary {
  id: string;
  displayName: string;
  description: string;
  expectedVersion: string;
  installState: NativePetInstallState;
}

export interface NativePetPackageStatus extends NativePetPackageSummary {
  /** True when the pet that the last installation replaced can be restored. */
  backupAvailable: boolean;
}

export interface NativePetSurfaceStatus {
  surface: NativePetTarget;
  selection: NativePetSelectionState;
  /** Whether the user has confirmed that the pet is visible there. */
  verification: NativePetVerificationState;
  verifiedAt: string | null;
}

export interface NativePetOverview {
  schemaVersion: 2;
  selectedPetId: string;
  packages: NativePetPackageSummary[];
  package: NativePetPackageStatus;
  surfaces: Record<NativePetTarget, NativePetSurfaceStatus>;
  /** The picture that the user uploads to ChatGPT. */
  webAsset: { fileName: string; version: string; sizeBytes: number; available: boolean };
}

export type NativePetActionResult = OverviewActionResult<NativePetOverview, NativePetErrorCode>;
