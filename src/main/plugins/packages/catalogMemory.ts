import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import type { PluginStorageResult, PluginStorageScope } from '../base/storage.ts';
import { FirstPartyRemoteDistributionError, type VerifiedCatalog } from './catalog.ts';
import { signingKeyIdPattern } from './trustRoots.ts';

const replayStateSchema = z
  .strictObject({
    sequence: z.int().min(-1),
    sha256: sha256Digest.nullable(),
    generatedAt: z.iso.datetime({ offset: true }).nullable(),
    signerKeyId: z.string().regex(signingKeyIdPattern).nullable(),
  })
  .refine(
    ({ sequence, ...rest }) => Object.values(rest).every((value) => (value !== null) === sequence >= 0),
    '目录防重放状态不完整',
  );
type CatalogReplayState = z.infer<typeof replayStateSchema>;

const emptyAntiReplayState: CatalogReplayState = { sequence: -1, sha256: null, generatedAt: null, signerKeyId: null };

const refusal = (code: 'STATE_UNAVAILABLE' | 'CATALOG_REPLAY', message: string, cause?: unknown) =>
  new FirstPartyRemoteDistributionError(code, null, message, cause);

/** Throws for a catalog that is older than the last accepted one, and remembers a newer one. */
export async function persistMonotonicCatalog(catalog: VerifiedCatalog, scope: PluginStorageScope): Promise<void> {
  const { sequence, sha256, generatedAt, signer } = catalog;
  const last = await readReplayState(scope);
  const isOlder =
    sequence < last.sequence ||
    (sequence === last.sequence && sha256 !== last.sha256) ||
    (last.generatedAt !== null && Date.parse(generatedAt) < Date.parse(last.generatedAt));
  if (isOlder) throw refusal('CATALOG_REPLAY', '官方插件目录序号或生成时间发生回退');
  if (sequence === last.sequence) return;
  const next: CatalogReplayState = { sequence, sha256, generatedAt, signerKeyId: signer.keyId };
  try {
    await scope.write(next);
  } catch (error) {
    throw refusal('STATE_UNAVAILABLE', '无法保存官方插件目录防重放状态', error);
  }
}

async function readReplayState(scope: PluginStorageScope): Promise<CatalogReplayState> {
  let stored: PluginStorageResult;
  try {
    stored = await scope.read(emptyAntiReplayState);
  } catch (error) {
    throw refusal('STATE_UNAVAILABLE', '无法读取官方插件目录防重放状态', error);
  }
  const { success, data, error } = replayStateSchema.safeParse(stored.data);
  // The backup may be from before the last accepted catalog, so it is not trusted at once. `read` has put it in place,
  // and it is used from the next time on.
  if (success && !stored.recoveredFromBackup) return data;
  throw refusal('STATE_UNAVAILABLE', '官方插件目录防重放状态损坏', error);
}
