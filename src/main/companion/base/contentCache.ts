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

/** Says which pack is used, and names the manifest that vouches for it. */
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

/** The packs that were fetched. The pointer is written last, so that there is always a whole pack behind it. */
export class ContentCache<Pack extends { packId: string }> {
  readonly #channel: ContentChannel<Pack>;
  readonly #root: string;
  readonly #disk: Disk;

  constructor(channel: ContentChannel<Pack>, { userDataDirectory, disk }: { userDataDirectory: string; disk?: Disk }) {
    this.#channel = channel;
    this.#root = join(userDataDirectory, 'content', channel.folder, 'cache');
    this.#disk = disk ?? systemDisk;
  }

  /** Keeps a pack that its manifest describes, and uses it from now on. */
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

  /** The same for a pack that was fetched earlier and has a new manifest; none when it is not there any more. */
  activateExisting(manifestBytes: Buffer, manifest: ContentManifest): FetchedPack<Pack> | undefined {
    try {
      return this.activate(this.#load(`packs/${manifest.latest.packId}.json`), manifestBytes, manifest);
    } catch {
      return undefined;
    }
  }

  /** What was used last, or else before that, if it can still be trusted. */
  loadLastSafe(given: { keys: ContentServer['keys']; version: string; now: number }): FetchedPack<Pack> | undefined {
    for (const pointer of ['active.json', 'previous.json']) {
      try {
        return this.#loadPointer(pointer, given);
      } catch {
        // The next one may be whole.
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
    // An old pack is better than none, one from the future is not.
    const isOurs = latest.packId === packId && isClientVersionAtLeast(version, latest.minClientVersion);
    if (!isOurs || (latest.validFrom && now < Date.parse(latest.validFrom)))
      throw new Error('Not for this application');
    const pack = this.#read(this.#load(`packs/${packId}.json`), manifest);
    return { pack, manifestGeneratedAt: manifest.generatedAt };
  }

  /** Whatever manifest and pack both say must be the same. */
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

  /** A pack never changes, but a damaged one must not stand in the way of a whole one. */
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
