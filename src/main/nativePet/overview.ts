/*
 * Builds the description of the pets from the packages, our state and the selections of Codex, and
 * writes nothing. It first picks the pet to describe, then finds the install state of every
 * package, and from these works out what holds on each surface. It gives an answer even without
 * packages, using the defaults.
 */
import type { NativePetOverview, NativePetPackageSummary, NativePetSurfaceStatus } from '../../shared/nativePets.ts';
import type { NativePetSelectionState, NativePetTarget } from '../../shared/values.ts';
import type { PetPackage } from './petPackage.ts';
import type { NativePetSelections } from './selections.ts';
import { defaultNativePetId, type NativePetState } from './state.ts';

/** Shown when no package can be read. */
const defaultNativePetPackage = {
  version: '1.0.0',
  web: { fileName: 'brindelkit-web-1536x1872.png', sizeBytes: 0 },
};
const noSummary: NativePetPackageSummary = {
  id: defaultNativePetId,
  displayName: '莓果果',
  description: '安静陪你专注工作的莓果果伙伴。',
  expectedVersion: defaultNativePetPackage.version,
  installState: 'invalid',
};

/**
 * Old ids and the packages they now mean. Other ids pass through unchanged.
 */
const legacyNativePetIds = new Map([['brindel-expressive', 'brindelkit']]);
export const canonicalNativePetId = (petId: string): string => legacyNativePetIds.get(petId) ?? petId;

const selectionPrefix = 'custom:';
/** Name of a pet in the configuration of Codex. */
export const selectionOf = (petId: string): string => selectionPrefix + petId;

interface Known {
  packages: readonly PetPackage[];
  /** The pet to describe. Undefined for the selected one. */
  petId: string | undefined;
  state: NativePetState;
  selections: NativePetSelections;
  /** Folder in which Codex looks for a pet. */
  folderOf(petId: string): string;
}

export function nativePetOverview({ packages, petId, state, selections, folderOf }: Known): NativePetOverview {
  const find = (id: string) => packages.find(({ manifest }) => manifest.id === canonicalNativePetId(id));
  // `custom:mossbell` gives the package `mossbell`. A value without the prefix is not one of ours
  // and counts as no choice.
  const selectedBy = (value: string | null) =>
    value?.startsWith(selectionPrefix) ? find(value.slice(selectionPrefix.length)) : undefined;
  // An unknown id does not fail but falls through to the selected pet, the app's before the CLI's,
  // then the default, then the first package. Callers that need one certain pet must compare the
  // id they get back.
  const chosen =
    find(petId ?? '') ??
    selectedBy(selections.app) ??
    selectedBy(selections.cli) ??
    find(defaultNativePetId) ??
    packages[0];

  const summaries = packages.map((one) => {
    const { id, displayName, description = '', version } = one.manifest;
    return { id, displayName, description, expectedVersion: version, installState: one.stateOf(folderOf(id)) };
  });
  const { version, web } = chosen?.manifest ?? defaultNativePetPackage;
  // Without a package, both the summary and the manifest fall back to the defaults, so the fields
  // below are always filled.
  const summary = summaries.find(({ id }) => id === chosen?.manifest.id) ?? noSummary;
  const available = chosen?.webAsset() !== undefined;

  const surface = (name: NativePetTarget, selection: NativePetSelectionState): NativePetSurfaceStatus => {
    // The web surface needs only a usable picture. The others need the right files and the
    // selection together.
    const isThere = name === 'chatgpt_web' ? available : summary.installState === 'current' && selection === 'selected';
    const seen = state.verifications[summary.id]?.[name];
    // A confirmation for version 1.0.0 no longer counts once the package is at 1.1.0, nor while
    // the pet is not there. Each of these cases ends as null.
    const verifiedAt = (isThere && seen?.version === version && seen.confirmedAt) || null;
    return { surface: name, selection, verification: verifiedAt ? 'verified' : 'not_verified', verifiedAt };
  };
  // Compares with the full current name, so an old id in the configuration finds its package above
  // but is not shown as selected.
  const selection = (value: string | null) => (value === selectionOf(summary.id) ? 'selected' : 'not_selected');
  return {
    schemaVersion: 2,
    selectedPetId: summary.id,
    packages: summaries,
    package: { ...summary, backupAvailable: state.backup?.packageId === summary.id },
    surfaces: {
      chatgpt_app: surface('chatgpt_app', selection(selections.app)),
      codex_cli: surface('codex_cli', selection(selections.cli)),
      chatgpt_web: surface('chatgpt_web', 'unknown'),
    },
    webAsset: { fileName: web.fileName, version, sizeBytes: web.sizeBytes, available },
  };
}
