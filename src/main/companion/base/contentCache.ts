import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import { type Disk, systemDisk } from '../../base/disk.ts';
import { writePrivateFile } from '../../base/privateFile.ts';
import type { ContentServer } from '../../base/releaseSettings.ts';
import { type ContentChannel, type ContentManifest, verifyManifest } from './contentManifest.ts';
import { isClientVersionAtLeast } from './contentServer.ts';
import { sha256 } from './digests.ts';
import { storedPackId } from './fields.ts';

/** Names the pack in use and the manifest that it was checked with. */
const contentCachePointer = z.strictObject({
  schemaVersion: z.literal(1),
  packId: storedPackId,
  manifestSha256: sha256Digest.optional(),
});

export interface FetchedPack<Pack> {
  pack: Pack;
  manifestGeneratedAt: string;
}

const format = (content: object) => Buffer.from(`${JSON.stringify(content, null, 2)}\n`);

/** Stores fetched packs. The pointer is written last, so that it always names a complete pack. */
export class ContentCache<Pack extends { packId: string }> {
  readonly #channel: ContentChannel<Pack>;
  readonly #root: string;
  readonly #disk: Disk;

  constructor(channel: ContentChannel<Pack>, { userDataDirectory, disk }: { userDataDirectory: string; disk?: Disk }) {
    this.#channel = channel;
    this.#root = join(userDataDirectory, 'content', channel.folder, 'cache');
    this.#disk = disk ?? systemDisk;
  }

  /** Stores a pack with its manifest and makes it the active one. */
  activate(packBytes: Buffer, manifestBytes: Buffer, manifest: ContentManifest): FetchedPack<Pack> {
    const { keepsEachManifest } = this.#channel;
    const { packId } = manifest.latest;
    const pack = this.#read(packBytes, manifest);
    this.#keepPack(packId, packBytes);
    const manifestSha256 = sha256(manifestBytes);
    this.#write(
      `manifests/${keepsEachManifest ? manifestSha256 : packId}.json`,
      keepsEachManifest ? manifestBytes : format(manifest),
    );
    this.#point(format({ schemaVersion: 1, packId, ...(keepsEachManifest && { manifestSha256 }) }));
    return { pack, manifestGeneratedAt: manifest.generatedAt };
  }

  /** The same for a stored pack with a new manifest. Undefined when the pack is missing or damaged. */
  activateExisting(manifestBytes: Buffer, manifest: ContentManifest): FetchedPack<Pack> | undefined {
    try {
      return this.activate(this.#load(`packs/${manifest.latest.packId}.json`), manifestBytes, manifest);
    } catch {
      return undefined;
    }
  }

  /** Loads the active pack, or else the previous one, if it is still valid. */
  loadLastSafe(given: { keys: ContentServer['keys']; version: string; now: number }): FetchedPack<Pack> | undefined {
    for (const pointer of ['active.json', 'previous.json']) {
      try {
        return this.#loadPointer(pointer, given);
      } catch {
        // The previous pack may be intact.
      }
    }
    return undefined;
  }

  #loadPointer(name: string, { keys, version, now }: Parameters<typeof this.loadLastSafe>[0]): FetchedPack<Pack> {
    const { packId, manifestSha256 } = contentCachePointer.parse(JSON.parse(this.#load(name).toString()));
    const manifestBytes = this.#load(`manifests/${manifestSha256 ?? packId}.json`);
    if (manifestSha256 && manifestSha256 !== sha256(manifestBytes)) throw new Error('Another manifest');
    const manifest = verifyManifest(JSON.parse(manifestBytes.toString()), this.#channel, keys);
    const { latest } = manifest;
    // An expired pack is better than none, one from the future is not.
    const isOurs = latest.packId === packId && isClientVersionAtLeast(version, latest.minClientVersion);
    if (!isOurs || (latest.validFrom && now < Date.parse(latest.validFrom)))
      throw new Error('Not for this application');
    const pack = this.#read(this.#load(`packs/${packId}.json`), manifest);
    return { pack, manifestGeneratedAt: manifest.generatedAt };
  }

  /** Throws unless the fields that manifest and pack share are equal. */
  #read(packBytes: Buffer, { latest }: ContentManifest): Pack {
    const { name, validate } = this.#channel;
    const pack = validate(JSON.parse(packBytes.toString()));
    const told = { ...pack, sha256: sha256(packBytes), bytes: packBytes.length };
    const matches = Object.entries(latest).every(
      ([field, value]) => !(field in told) || Reflect.get(told, field) === value,
    );
    if (!matches) throw new Error(`${name}远端包与 manifest 不一致`);
    return pack;
  }

  /** Packs never change: a valid one is not overwritten, only a damaged one. */
  #keepPack(packId: string, bytes: Buffer): void {
    const path = `packs/${packId}.json`;
    if (this.#disk.exists(join(this.#root, path))) {
      const kept = this.#load(path);
      if (kept.equals(bytes)) return;
      if (this.#isPack(packId, kept)) throw new Error(`不可变缓存冲突：${join(this.#root, path)}`);
    }
    this.#write(path, bytes);
  }

  #isPack(packId: string, bytes: Buffer): boolean {
    try {
      return this.#channel.validate(JSON.parse(bytes.toString())).packId === packId;
    } catch {
      return false;
    }
  }

  #point(pointer: Buffer): void {
    if (this.#disk.exists(join(this.#root, 'active.json'))) {
      const before = this.#load('active.json');
      if (before.equals(pointer)) return;
      this.#write('previous.json', before);
    }
    this.#write('active.json', pointer);
  }

  #load(path: string): Buffer {
    return readFileSync(join(this.#root, path));
  }

  #write(path: string, content: Buffer): void {
    writePrivateFile(join(this.#root, path), content, { folder: 'close', disk: this.#disk });
  }
}
