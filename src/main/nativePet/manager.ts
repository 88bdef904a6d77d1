/*
 * Installs a pet by replacing its folder below `.codex/pets`, selecting it in the configuration of
 * Codex and saving our own state, and restores the earlier folder and selections. Everything that
 * can be refused is checked before the first change. The configuration and the state are written
 * while the folder swap can still be undone, so a failing step takes the earlier ones back.
 * Actions report failures as results with an error code and a new overview. Each overview first
 * repairs interrupted swaps, so a crash is mended at the next look.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import type { NativePetActionResult, NativePetErrorCode, NativePetOverview } from '../../shared/nativePets.ts';
import type { NativePetTarget } from '../../shared/values.ts';
import { errorCodeOf } from '../base/codedError.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import type { Log } from '../base/log.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { mendSwap, swapFolder } from '../base/swapFolder.ts';
import { CodexConfig } from './codexConfig.ts';
import { canonicalNativePetId, nativePetOverview, selectionOf } from './overview.ts';
import { assertSafeTarget, copyFolder, petSwapNames } from './petFolders.ts';
import { NativePetError, PetPackage } from './petPackage.ts';
import type { NativePetSelections } from './selections.ts';
import { NativePetStateStore } from './state.ts';

/**
 * The surfaces that show the installed folder. An installation passes them to `forget`; the web
 * surface is left out because it does not depend on that folder.
 */
const localTargets = ['chatgpt_app', 'codex_cli'] as const satisfies readonly NativePetTarget[];

/**
 * Tells the log how far a failed installation got. `rollback` in the log means that undoing failed
 * too, since `#settle` goes back to `save-state` once its undo has worked.
 */
type NativePetInstallStage =
  | 'load-manifest'
  | 'validate-resources'
  | 'validate-target'
  | 'create-backup'
  | 'install-package'
  | 'write-selections'
  | 'save-state'
  | 'rollback';

export interface NativePetManagerGiven {
  userDataDirectory: string;
  /** The user's home folder, in which Codex keeps its files. */
  homeDirectory: string;
  resourceRootDirectory: string;
  clock: Clock;
  log: Log;
  disk?: Disk;
}

/** Installs our characters as pets of Codex and ChatGPT, and can restore what was there before. */
export class NativePetManager {
  readonly #clock: Clock;
  readonly #log: Log;
  readonly #disk: Disk;
  readonly #state: NativePetStateStore;
  readonly #config: CodexConfig;
  readonly #petsDirectory: string;
  /**
   * Read anew by each action, so a change applies from the next call on.
   */
  #resourceRootDirectory: string;

  constructor(given: NativePetManagerGiven) {
    const { userDataDirectory, homeDirectory, resourceRootDirectory, clock, log, disk = systemDisk } = given;
    this.#clock = clock;
    this.#log = log;
    this.#disk = disk;
    this.#state = new NativePetStateStore(join(userDataDirectory, 'native-pets'), {
      clock,
      disk,
      report: (trouble, error) => log.logError('nativePet.stateFailed', error, { trouble }),
    });
    this.#config = new CodexConfig(join(homeDirectory, '.codex/config.toml'), disk);
    this.#petsDirectory = join(homeDirectory, '.codex/pets');
    this.#resourceRootDirectory = resourceRootDirectory;
  }

  /** Tells where the packages lie from now on. */
  setResourceRootDirectory(path: string): void {
    if (!isAbsolute(path)) throw new Error('原生宠物资源根目录必须是绝对路径');
    this.#resourceRootDirectory = path;
  }

  /** Describes this pet, or the selected one. Throws only when the configuration of Codex cannot be read. */
  overview(petId?: string): NativePetOverview {
    const packages = PetPackage.allIn(this.#resourceRootDirectory);
    // Must come before the install states are read, or a pet whose swap was cut short would be
    // reported in its half-done state.
    for (const { manifest } of packages) this.#mendFolder(manifest.id);
    return nativePetOverview({
      packages,
      petId,
      state: this.#state.load(),
      selections: this.#config.shownSelections(),
      folderOf: (id) => this.#folderOf(id),
    });
  }

  /**
   * Resolves with a failure result instead of rejecting, unless the configuration of Codex cannot
   * even be read for the overview. Until `create-backup` nothing of the user's is changed.
   */
  async installAndActivate(givenId: string): Promise<NativePetActionResult> {
    const petId = canonicalNativePetId(givenId);
    let stage: NativePetInstallStage = 'load-manifest';
    try {
      this.#log.logInfo('nativePet.installRequested', { petId });
      const { manifest, files } = this.#load(petId, () => {
        stage = 'validate-resources';
      });

      stage = 'validate-target';
      const target = this.#folderOf(petId);
      const wanted = { app: selectionOf(petId), cli: selectionOf(petId) };
      const packageExisted = assertSafeTarget(target);
      // Also tries out the edit, so a configuration we cannot change stops the installation before
      // a backup is made.
      const before = this.#config.selectionsBefore(wanted);

      stage = 'create-backup';
      // Installing the same pet again must not overwrite the backup of what was there before the first time.
      const isSelected = before.app === wanted.app && before.cli === wanted.cli;
      // Both selections and the files must be ours already. If only the CLI had `custom:mossbell`,
      // or a file in the folder had been changed, that state is worth keeping and gets a new
      // backup.
      const isThere = isSelected && this.overview(petId).package.installState === 'current';
      if (!isThere) {
        this.#state.keep(target, {
          packageId: petId,
          packageExisted,
          appSelection: before.app,
          cliSelection: before.cli,
          createdAt: this.#now(),
        });
      }

      stage = 'install-package';
      // Writes the bytes that were read and checked above rather than reading the package a second
      // time.
      const build = (next: string) => {
        this.#disk.createFolder(next);
        for (const { name, bytes } of files) this.#disk.write(join(next, name), bytes, 0o644);
      };
      await this.#swap(target, build, wanted, {
        reach: (reached) => {
          stage = reached;
        },
        // The user has not yet seen the newly installed folder, so earlier confirmations for the
        // app and the CLI must not count for it.
        save: () => this.#state.forget(petId, localTargets),
      });

      this.#log.logInfo('nativePet.installSucceeded', { petId, version: manifest.version });
      return { ok: true, overview: this.overview(petId) };
    } catch (error) {
      const errorCode = codeOf(error, 'INSTALL_FAILED');
      // Our own refusals have no system code. Others keep theirs, such as `ENOSPC` for a full
      // disk.
      const systemCode = error instanceof NativePetError ? null : errorCodeOf(error);
      const details = { petId, stage, errorCode, systemCode };
      // The log gets a new error that holds just the code, so the original message is left out.
      this.#log.logError('nativePet.installFailed', new Error(errorCode), details);
      return this.#failure(errorCode, petId);
    }
  }

  /** Restores what the last installation of this pet has replaced. */
  async restore(petId: string): Promise<NativePetActionResult> {
    try {
      const { backup } = this.#state.load();
      // There is one restore point in all, and it belongs to the pet installed last.
      if (backup?.packageId !== petId) throw new NativePetError('RESTORE_UNAVAILABLE');
      const target = this.#folderOf(petId);
      // The folder may be gone by now. That is no obstacle: there is then nothing to replace or
      // remove.
      const isThere = assertSafeTarget(target);
      const wanted = { app: backup.appSelection, cli: backup.cliSelection };
      // Called for its check alone: it throws if the old selections could not be written, while
      // nothing has changed yet.
      this.#config.selectionsBefore(wanted);
      const save = () =>
        this.#state.update((state) => {
          // The backup and the confirmations go in one update, so the state never offers a restore
          // that is already done.
          state.backup = null;
          delete state.verifications[petId];
        });

      if (backup.packageExisted) {
        const kept = this.#state.folderOf(backup);
        // The state says there was a folder, but its copy is missing. Going on would replace the
        // pet with nothing.
        if (!assertSafeTarget(kept)) throw new NativePetError('RESTORE_FAILED');
        // The backup is copied, not moved, so it is still whole if a later step fails.
        await this.#swap(target, (next) => copyFolder(kept, next, this.#disk), wanted, { save });
      } else this.#remove(isThere ? target : undefined, () => this.#settle(wanted, { save }));
      // Only after the state has stopped pointing to the backup. If the deletion fails, the
      // restore has still succeeded.
      this.#quietly(() => this.#state.clearBackups());
      return { ok: true, overview: this.overview(petId) };
    } catch (error) {
      return this.#failure(codeOf(error, 'RESTORE_FAILED'), petId);
    }
  }

  /** Records that the user has seen the pet there. */
  confirm(givenId: string, surface: NativePetTarget): NativePetActionResult {
    const petId = canonicalNativePetId(givenId);
    try {
      const { package: status, surfaces, webAsset } = this.overview(petId);
      const isSelected = status.installState === 'current' && surfaces[surface].selection === 'selected';
      const isReady = surface === 'chatgpt_web' ? webAsset.available : isSelected;
      // For an unknown id the overview describes another pet. Comparing the ids keeps that pet's
      // readiness from counting for this one.
      if (status.id !== petId || !isReady) throw new NativePetError('NOT_READY');
      this.#state.update(({ verifications }) => {
        // The version is kept because a confirmation only counts while the package still has that
        // version.
        const seen = { version: status.expectedVersion, confirmedAt: this.#now() };
        // Keeps what was confirmed for the other surfaces of this pet.
        verifications[petId] = { ...verifications[petId], [surface]: seen };
      });
      return { ok: true, overview: this.overview(petId) };
    } catch (error) {
      return this.#failure(codeOf(error, 'NOT_READY'), petId);
    }
  }

  exportWebAsset(givenId: string, destination: string): NativePetActionResult {
    const petId = canonicalNativePetId(givenId);
    try {
      // Checks the local files as well, so a package with a damaged sheet does not give away its
      // picture either.
      const { picture } = this.#load(petId);
      const temporary = `${destination}.${randomUUID()}.tmp`;
      writePrivateFile(destination, picture, { mode: 0o644, temporary, disk: this.#disk });
      return { ok: true, overview: this.overview(petId) };
    } catch (error) {
      return this.#failure(codeOf(error, 'EXPORT_FAILED'), petId);
    }
  }

  /**
   * The id in the path comes from the manifest of a loaded package, not from the caller. Errors
   * are thrown here, not turned into a result.
   */
  localPackageDirectory(petId: string): string {
    return this.#folderOf(this.#manifestOf(petId).id);
  }

  suggestedWebFileName(petId: string): string {
    return this.#manifestOf(petId).web.fileName;
  }

  // ------------------------------------------------------------------------------- helpers

  #manifestOf(petId: string) {
    return PetPackage.load(this.#resourceRootDirectory, canonicalNativePetId(petId)).manifest;
  }

  /** Loads a package and checks all of its files. `found` is called between the two. */
  #load(petId: string, found = () => {}) {
    const loaded = PetPackage.load(this.#resourceRootDirectory, petId);
    found();
    const files = loaded.localFiles();
    const picture = loaded.webAsset();
    if (!picture) throw new NativePetError('RESOURCE_INVALID');
    return { manifest: loaded.manifest, files, picture };
  }

  /**
   * Replaces the folder and settles the rest as part of the swap. If undoing fails as well, its
   * first error is thrown in place of the original one, because the old folder may then not be
   * back.
   */
  async #swap(
    target: string,
    build: (next: string) => void,
    wanted: NativePetSelections,
    { save, reach = () => {} }: Settling,
  ): Promise<void> {
    const failures: unknown[] = [];
    try {
      await swapFolder(target, build, {
        names: petSwapNames,
        disk: this.#disk,
        settle: () => this.#settle(wanted, { save, reach }),
        onUndoFailed: (error) => failures.push(error),
      });
    } catch (error) {
      if (!failures.length) throw error;
      reach('rollback');
      throw failures[0];
    }
  }

  /** Selects the pets and saves our state, or does neither. */
  #settle(wanted: NativePetSelections, { save, reach = () => {} }: Settling): void {
    reach('write-selections');
    // Comes before `save` because it can be undone by the function it returns.
    const undo = this.#config.select(wanted);
    reach('save-state');
    try {
      save();
    } catch (error) {
      reach('rollback');
      // If this throws, its error replaces the first one and the stage stays at `rollback`.
      undo();
      reach('save-state');
      throw error;
    }
  }

  /** Removes a folder, but restores it if `settle` throws. */
  #remove(folder: string | undefined, settle: () => void): void {
    if (!folder) {
      settle();
      return;
    }
    // The hidden name lies in the same folder, so the pet is moved aside by a rename and can be
    // put back by another. Deleting it first would leave nothing to restore.
    const aside = join(dirname(folder), petSwapNames(basename(folder), randomUUID()).next);
    this.#disk.rename(folder, aside);
    try {
      settle();
    } catch (error) {
      this.#disk.rename(aside, folder);
      throw error;
    }
    // A failure here leaves only a hidden folder, after everything that matters is done.
    this.#quietly(() => this.#disk.removeFolder(aside));
  }

  #folderOf(petId: string): string {
    return join(this.#petsDirectory, petId);
  }

  /** Repairs what a crash in the middle of a swap has left. */
  #mendFolder(petId: string): void {
    this.#quietly(() => mendSwap(this.#folderOf(petId), { names: petSwapNames, disk: this.#disk }));
  }

  /** Ignores errors of a step that is repeated the next time. */
  #quietly(step: () => void): void {
    try {
      step();
    } catch {
      // Nothing depends on it.
    }
  }

  /**
   * Takes the overview after the failure, so the caller sees what is really on disk now.
   */
  #failure(errorCode: NativePetErrorCode, petId: string): NativePetActionResult {
    return { ok: false, overview: this.overview(petId), errorCode };
  }

  #now(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

/**
 * What differs between installing and restoring. If `save` throws, the selections are taken back.
 * A restore has no stages to report and leaves out `reach`.
 */
interface Settling {
  save(): void;
  reach?(stage: 'write-selections' | 'save-state' | 'rollback'): void;
}

/**
 * Keeps the code of our own errors. Any other error gets the code of the action that failed.
 */
const codeOf = (error: unknown, otherwise: NativePetErrorCode): NativePetErrorCode =>
  error instanceof NativePetError ? error.code : otherwise;
