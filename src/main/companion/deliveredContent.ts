import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { ContentServer } from '../base/releaseSettings.ts';
import { loadRoutineFallbackPack } from './checkIns/routinePack.ts';
import { loadProactiveFallbackPack } from './lines/linePack.ts';
import { loadTapReplyFallbackPack } from './tapReplies/tapReplyPack.ts';

const signingKeys = z.object({
  schemaVersion: z.literal(1),
  contentFamily: z.literal('quotes'),
  algorithm: z.literal('Ed25519'),
  keys: z.array(z.object({ keyId: z.string(), publicKeyPem: z.string() })),
});

/** Throws unless all packs in the folder load, and are the ones that their records of origin tell of. */
export function verifyContentPacks(folder: string): void {
  const inFamily = (family: string, load: (pack: string, provenance: string) => unknown) =>
    load(join(folder, family, 'fallback-v1.json'), join(folder, family, 'fallback-v1.provenance.json'));
  inFamily('quotes', loadProactiveFallbackPack);
  inFamily('tap-replies', loadTapReplyFallbackPack);
  inFamily('routine-reminders', loadRoutineFallbackPack);
}

/**
 * Checks the content folder that a plugin has brought. Throws unless all packs load and the signing keys are those that
 * the application trusts.
 */
export function verifyProactiveContentResources(folder: string, trusted: ContentServer['keys']): void {
  verifyContentPacks(folder);
  const list = readFileSync(join(folder, 'quotes/stable-signing-keys-v1.json'), 'utf8');
  const { success, data } = signingKeys.safeParse(JSON.parse(list));
  const areTrusted =
    success &&
    data.keys.length === trusted.length &&
    trusted.every((own) => data.keys.some((key) => key.keyId === own.keyId && key.publicKeyPem === own.publicKeyPem));
  if (!areTrusted) throw new Error('签名公钥清单与预置可信根不一致');
}
