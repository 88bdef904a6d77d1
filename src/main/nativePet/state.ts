import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import { asRecord } from '../../shared/json.ts';
import { petPackageId } from '../../shared/schemas.ts';
import { type NativePetTarget, nativePetTargets } from '../../shared/values.ts';
import type { Disk } from '../base/disk.ts';
import { StateFile, type StateFileGiven } from '../base/stateFile.ts';
import { copyFolder } from './petFolders.ts';

export const defaultNativePetId = 'brindelkit';

const backupRecord = z.object({
  packageId: petPackageId.default(defaultNativePetId),
  packageExisted: z.boolean(),
  appSelection: z.string().nullable(),
  cliSelection: z.string().nullable(),
  createdAt: z.string(),
  /** Folder of the copy, if its name is not the pet's id. */
  folder: petPackageId.optional(),
});
/** What was there before the last installation. */
export type NativePetBackupRecord = z.infer<typeof backupRecord>;

const verificationRecord = z.object({ version: z.string(), confirmedAt: z.string() });
const verificationsOfPet = z.partialRecord(z.enum(nativePetTargets), verificationRecord);

const nativePetState = z.object({
  schemaVersion: z.literal(2),
  backup: backupRecord.nullable().catch(null),
  /** Where the user has seen each pet. */
  verifications: z.record(z.string(), verificationsOfPet.catch({})),
});
export type NativePetState = z.infer<typeof nativePetState>;

const empty: NativePetState = { schemaVersion: 2, backup: null, verifications: {} };

/** Version 1 had a single pet. */
function parseState(text: string): NativePetState {
  const stored = asRecord(JSON.parse(text));
  const verifications = stored?.schemaVersion === 1 && { [defaultNativePetId]: stored.verifications };
  return nativePetState.parse(verifications ? { ...stored, schemaVersion: 2, verifications } : stored);
}

/** Stores where the user has seen our pets in other programs, and a backup of what was there before. */
export class NativePetStateStore {
  readonly #file: StateFile<NativePetState>;
  readonly #backups: string;
  readonly #disk: Disk;

  constructor(folder: string, given: { clock: Clock; disk: Disk; report: StateFileGiven<unknown>['report'] }) {
    this.#file = new StateFile({
      ...given,
      path: join(folder, 'state-v1.json'),
      parse: parseState,
      format: (state) => `${JSON.stringify(state, null, 2)}\n`,
    });
    this.#backups = join(folder, 'backup');
    this.#disk = given.disk;
  }

  load(): NativePetState {
    return this.#file.load()?.content ?? empty;
  }

  update(change: (state: NativePetState) => void): void {
    const state = structuredClone(this.load());
    change(state);
    this.#file.save(state);
  }

  forget(petId: string, targets: readonly NativePetTarget[]): void {
    this.update(({ verifications }) => {
      for (const target of targets) delete verifications[petId]?.[target];
    });
  }

  folderOf({ packageId, folder = packageId }: NativePetBackupRecord): string {
    return join(this.#backups, folder);
  }

  /** Makes a backup of what is to be replaced. The old backup stays until the new one is complete. */
  keep(target: string, record: NativePetBackupRecord): void {
    this.clearBackups();
    const { packageId } = record;
    const isTaken = this.#disk.exists(join(this.#backups, packageId));
    const backup = isTaken ? { ...record, folder: `${packageId.slice(0, 62)}-2` } : record;
    if (record.packageExisted) copyFolder(target, this.folderOf(backup), this.#disk);
    this.update((state) => {
      state.backup = backup;
    });
    this.clearBackups();
  }

  /** Removes all copies but the current backup. */
  clearBackups(): void {
    if (!this.#disk.exists(this.#backups)) return;
    const { backup } = this.load();
    const kept = backup && this.folderOf(backup);
    for (const name of readdirSync(this.#backups)) {
      const path = join(this.#backups, name);
      if (path !== kept) this.#disk.removeFolder(path);
    }
    if (!kept) this.#disk.removeFolder(this.#backups);
  }
}
