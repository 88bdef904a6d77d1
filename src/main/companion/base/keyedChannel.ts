/*
 * Builds a content channel out of a family's description. Name, folder, size limit, validation and
 * the rule on future packs pass through as given, while id prefix, item count and content family
 * narrow the schema of the signed manifest. `check` takes a manifest that fits this schema and
 * compares the two ways in which it names its latest pack.
 */
import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import { type ContentChannel, historyOf, signature } from './contentManifest.ts';
import { clientVersion, instant, localDate, packId } from './fields.ts';

type Family<Pack extends { packId: string }> = Pick<
  ContentChannel<Pack>,
  'name' | 'folder' | 'maxPackBytes' | 'validate' | 'refusesFuture'
> & { contentFamily: string; packPrefix: string; itemCount: readonly [least: number, most: number] };

const pathOf = (packId: string) => `packs/${packId}.json`;

/** The channel of a family with one pack at a time, which is valid until there is a newer one. */
export function keyedChannel<Pack extends { packId: string }>(family: Family<Pack>): ContentChannel<Pack> {
  const { contentFamily, packPrefix, itemCount, ...channel } = family;
  const { name, folder } = channel;
  const packRef = z.strictObject({
    packId: packId(packPrefix),
    objectKey: z.string().regex(/^packs\/[\w.-]+\.json$/),
    sha256: sha256Digest,
    itemCount: z.int().min(itemCount[0]).max(itemCount[1]),
    productionDate: localDate,
    minClientVersion: clientVersion,
  });
  const manifest = z.strictObject({
    schemaVersion: z.literal(`${folder}-manifest-v1`),
    contentFamily: z.literal(contentFamily),
    channel: z.literal('stable'),
    generatedAt: instant,
    latest: packRef,
    history: historyOf(packRef),
    signature,
  });
  return {
    ...channel,
    manifest,
    // The schema tests only the shape of `objectKey`. A well-formed key that belongs to another
    // pack id throws here, since the key must be what `pathOf` gives for this one.
    check({ latest }: z.infer<typeof manifest>) {
      if (latest.objectKey !== pathOf(latest.packId)) throw new Error(`${name} manifest 对象路径与 packId 不一致`);
    },
    pathOf,
    outdated: `${name} manifest 早于当前安全包，拒绝回退`,
  };
}
