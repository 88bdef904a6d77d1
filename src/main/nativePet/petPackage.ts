/*
 * Opens the package of a pet and checks its files against the digests in its manifest. The
 * constructor reads and validates the manifest once, and the other methods work from it. Files are
 * read from disk again at each call, so a change after construction is still noticed. `load` opens
 * one package by id and throws if that fails, while `allIn` skips what it cannot open. `stateOf`
 * applies the same digests to a copy in another folder.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { z } from 'zod';
import type { NativePetErrorCode } from '../../shared/nativePets.ts';
import { petPackageId, sha256Digest } from '../../shared/schemas.ts';
import type { NativePetInstallState } from '../../shared/values.ts';
import { CodedError } from '../base/codedError.ts';
import { isMissing, statusOf } from '../base/realFile.ts';

export class NativePetError extends CodedError<NativePetErrorCode> {
  override readonly name = 'NativePetError';

  constructor(code: NativePetErrorCode) {
    super(code, code);
  }
}

export const localFileNames = ['pet.json', 'spritesheet.webp'] as const;
const names: readonly string[] = localFileNames;

/**
 * Unknown keys are dropped here, not refused. The list must have two entries with different names
 * out of two allowed ones, so both files are present: `pet.json` listed twice has the right
 * length, but its set has size 1. A picture name such as `a/b.png` fails because its basename is
 * `b.png`.
 */
const nativePetManifest = z.object({
  schemaVersion: z.literal(1),
  id: petPackageId,
  displayName: z.string(),
  description: z.string().optional(),
  version: z.string(),
  local: z.object({
    files: z
      .array(z.object({ name: z.enum(localFileNames), sha256: sha256Digest }))
      .length(names.length)
      .refine((files) => new Set(files.map(({ name }) => name)).size === names.length),
  }),
  web: z.object({
    fileName: z.string().refine((name) => name !== '' && basename(name) === name),
    sha256: sha256Digest,
    sizeBytes: z.number().positive(),
  }),
});
export type NativePetManifest = z.infer<typeof nativePetManifest>;

/**
 * Gives lower-case hex. Digests are compared as plain strings, so one in upper case would not
 * match.
 */
export const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/** The package of one pet: its manifest, the files for Codex and the picture for ChatGPT. */
export class PetPackage {
  readonly folder: string;
  readonly manifest: NativePetManifest;

  /** Throws `RESOURCE_MISSING` without a readable manifest, and `RESOURCE_INVALID` for an invalid one. */
  constructor(folder: string) {
    this.folder = folder;
    let content: unknown;
    try {
      content = JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'));
    } catch {
      // Malformed JSON ends here too. `RESOURCE_INVALID` is kept for JSON that parses but does not
      // fit the schema.
      throw new NativePetError('RESOURCE_MISSING');
    }
    const { success, data } = nativePetManifest.safeParse(content);
    if (!success) throw new NativePetError('RESOURCE_INVALID');
    this.manifest = data;
  }

  /** All valid packages in a folder, in the order in which they are offered. */
  static allIn(root: string): PetPackage[] {
    let folders: string[];
    try {
      const entries = readdirSync(root, { withFileTypes: true });
      // An entry of `readdirSync` describes the link itself, so a symbolic link to a folder is
      // left out.
      folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    } catch {
      return [];
    }
    // The fixed locale keeps the order the same whatever the language of the system.
    return folders
      .sort((a, b) => a.localeCompare(b, 'en'))
      .flatMap((name) => {
        // One broken package must not hide the others, so its error becomes an empty list that
        // `flatMap` drops.
        try {
          return [new PetPackage(join(root, name))];
        } catch {
          return [];
        }
      });
  }

  static load(root: string, petId: string): PetPackage {
    // Checked before the id becomes part of a path.
    if (!petPackageId.safeParse(petId).success) throw new NativePetError('RESOURCE_MISSING');
    const found = new PetPackage(join(root, petId));
    if (found.manifest.id !== petId) throw new NativePetError('RESOURCE_INVALID');
    return found;
  }

  /** The files to install in Codex. Throws if one differs from its digest in the manifest. */
  localFiles(): { name: string; bytes: Buffer }[] {
    return this.manifest.local.files.map(({ name, sha256: digest }) => {
      const bytes = readOrNothing(join(this.folder, 'local', name));
      // A file that cannot be read counts the same as one with the wrong digest, and a single bad
      // file means that none are returned.
      if (!bytes || sha256(bytes) !== digest) throw new NativePetError('RESOURCE_INVALID');
      return { name, bytes };
    });
  }

  /** The picture that the user uploads to ChatGPT. Undefined if it differs from the manifest. */
  webAsset(): Buffer | undefined {
    const { fileName, sha256: digest, sizeBytes } = this.manifest.web;
    const bytes = readOrNothing(join(this.folder, 'web', fileName));
    // For an unreadable file the length is undefined, which never equals the number, so `sha256`
    // only runs on real bytes of the right length.
    return bytes?.length === sizeBytes && sha256(bytes) === digest ? bytes : undefined;
  }

  /** Compares an installed copy with this package. */
  stateOf(installed: string): NativePetInstallState {
    try {
      const folder = statusOf(installed);
      if (!folder) return 'not_installed';
      if (!folder.isDirectory()) return 'invalid';
      // The first file that differs decides. If `pet.json` is listed first and has changed, the
      // answer is `update_available` even when the spritesheet is missing. Additional files in the
      // folder are not looked at.
      for (const { name, sha256: digest } of this.manifest.local.files) {
        const path = join(installed, name);
        const file = statusOf(path);
        if (!file) return 'not_installed';
        if (!file.isFile()) return 'invalid';
        if (sha256(readFileSync(path)) !== digest) return 'update_available';
      }
      return 'current';
    } catch (error) {
      // A file can disappear between the status check and the read, which still means not
      // installed. Other failures, such as a denied read, count as invalid.
      return isMissing(error) ? 'not_installed' : 'invalid';
    }
  }
}

function readOrNothing(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch {
    return undefined;
  }
}
