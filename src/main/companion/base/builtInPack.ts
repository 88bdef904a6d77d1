import { readFileSync, statSync } from 'node:fs';
import type { z } from 'zod';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { sha256 } from './digests.ts';

interface BuiltInFamily<Pack, Provenance> {
  /** What the pack is called in its errors. */
  name: string;
  fileName?: string;
  maxBytes: number;
  provenance: z.ZodType<Provenance>;
  validate: (json: unknown) => Pack;
  /** Fields of the provenance record that must match the pack. */
  origin: (pack: Pack) => Partial<Provenance>;
}

/** Reads a pack that came with the application. Throws unless it is valid and matches its provenance record. */
export function loadBuiltInPack<Pack, Provenance extends { sha256: string }>(
  packPath: string,
  provenancePath: string,
  family: BuiltInFamily<Pack, Provenance>,
): { pack: Pack; sha256: string } {
  const { name, fileName = name, maxBytes } = family;
  const file = statSync(packPath, { throwIfNoEntry: false });
  if (!file?.isFile() || file.size > maxBytes) throw new Error(`${fileName}文件无效或过大`);
  const bytes = readFileSync(packPath);
  const provenance = family.provenance.parse(JSON.parse(readFileSync(provenancePath, 'utf8')));
  if (provenance.sha256 !== sha256(bytes)) throw new Error(`${name}哈希与来源记录不一致`);
  const pack = family.validate(JSON.parse(bytes.toString('utf8')));
  const told = { ...provenance, ...family.origin(pack) };
  if (canonicalizeJcs(told) !== canonicalizeJcs(provenance)) throw new Error(`${name}元数据与来源记录不一致`);
  return { pack, sha256: provenance.sha256 };
}
