import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import { type ContentChannel, historyOf, signature } from '../base/contentManifest.ts';
import { clientVersion, instant, packId } from '../base/fields.ts';
import { type RollingQuotePack, validateProactiveDeliveryPack } from './deliveryPack.ts';

const maxPackBytes = 512 * 1024;

const packRef = z.strictObject({
  packId: packId(),
  path: z.string(),
  sha256: sha256Digest,
  bytes: z.int().min(1).max(maxPackBytes),
  publishedAt: instant,
  validFrom: instant,
  expiresAt: instant,
  minClientVersion: clientVersion,
});

const manifest = z.strictObject({
  schemaVersion: z.literal(1),
  channel: z.literal('stable'),
  generatedAt: instant,
  latest: packRef,
  history: historyOf(packRef),
  signature,
});

const pathOf = (id: string) => `packs/${id.slice(0, 4)}/${id.slice(5, 7)}/${id}.json`;

/** A new pack of lines comes every day and holds for two weeks. */
export const lineChannel: ContentChannel<RollingQuotePack> = {
  name: '主动内容',
  folder: 'quotes',
  maxPackBytes,
  manifest,
  check({ generatedAt, latest, history }: z.infer<typeof manifest>) {
    if (generatedAt !== latest.publishedAt) throw new Error('主动内容 manifest 时间与 latest 发布时间不一致');
    for (const { packId, path, validFrom, publishedAt, expiresAt } of [latest, ...history]) {
      if (path !== pathOf(packId)) throw new Error('主动内容 manifest 对象路径与 packId 不一致');
      if (Math.max(Date.parse(validFrom), Date.parse(publishedAt)) >= Date.parse(expiresAt)) {
        throw new Error('主动内容 manifest 引用时间窗口无效');
      }
    }
    const times = history.map(({ publishedAt }) => Date.parse(publishedAt));
    if (times.some((time, index) => time > (times[index - 1] ?? time))) {
      throw new Error('主动内容 manifest history 顺序无效');
    }
  },
  pathOf,
  validate: (json) => validateProactiveDeliveryPack(json).pack,
  outdated: '主动内容 manifest 早于当前安全版本，拒绝回退',
  isDaily: true,
  keepsEachManifest: true,
};
