/*
 * Turns the folder of an installed version back into a checked one. It reads `install.json`, then
 * the files under `package`, and runs the package verification again with the app version and
 * platform that the record holds. `describePackage` derives the identity fields from a verified
 * package: the installer writes them into a new record, and `readVersionDirectory` computes them
 * afresh to compare, so both sides follow the same rule.
 */
import { basename, join } from 'node:path';
import type { InstalledPluginVersion } from '../../base/installedPlugin.ts';
import { pluginPackageDigest } from '../digests.ts';
import type { PluginPackageFile, TrustedSigningKeys, VerifiedPluginPackage } from '../packageFormat.ts';
import { verifyPluginPackage } from '../verifyPackage.ts';
import { isSameJson, readCanonicalStateFile, readInstalledPackageFiles } from './installFiles.ts';
import { installRecordSchema, type PluginInstallRecord, PluginInstallV1Error } from './installFormat.ts';

const code = 'INSTALLED_STATE_INVALID';

/** Reads an installed version, and verifies it as strictly as when it was installed. */
export async function readVersionDirectory(
  folder: string,
  trustedKeys: TrustedSigningKeys,
  expected?: PluginInstallRecord,
): Promise<InstalledPluginVersion> {
  const path = join(folder, 'install.json');
  const record = readCanonicalStateFile(path, installRecordSchema, code);
  if (!record) throw new PluginInstallV1Error(code, '插件安装状态文件缺失：install.json', { path });
  // Without `expected` any well-formed record passes this step, and only the checks below decide.
  if (expected && !isSameJson(record, expected)) {
    throw new PluginInstallV1Error(code, 'staging安装记录与预期不一致', { path });
  }
  const packageDirectory = join(folder, 'package');
  const files = await readInstalledPackageFiles(packageDirectory);
  const verified = await verifyAgain(files, record, trustedKeys, packageDirectory);
  // The folder has to carry the record's own install ID, with the prefix as long as it is staged.
  // A genuine version under another name is refused.
  const isItsPlace = [record.installId, `.staging-${record.installId}`].includes(basename(folder));
  // The five computed fields overwrite those of the record, so a difference in one of them makes
  // the comparison fail.
  if (!isItsPlace || !isSameJson({ ...record, ...(await describePackage(files, verified)) }, record)) {
    throw new PluginInstallV1Error(code, '已安装插件记录与重新验签结果不一致', { path });
  }
  return { ...record, entrypoints: verified.integrity.entrypoints, packageDirectory, manifest: verified.manifest };
}

async function verifyAgain(
  files: readonly PluginPackageFile[],
  { installedFor }: PluginInstallRecord,
  trustedKeys: TrustedSigningKeys,
  path: string,
): Promise<VerifiedPluginPackage> {
  try {
    // Uses the stored app version and platform, not the running ones, so an app update does not
    // make an installed plugin unreadable.
    return await verifyPluginPackage(files, { ...installedFor, trustedKeys });
  } catch (cause) {
    throw new PluginInstallV1Error(code, '已安装插件包未通过重新验签', { cause, path });
  }
}

/** What `install.json` says about the package. */
export const describePackage = async (
  files: readonly PluginPackageFile[],
  { manifest, signer }: VerifiedPluginPackage,
) => ({
  pluginId: manifest.id,
  version: manifest.version,
  packageSha256: await pluginPackageDigest(files),
  signerKeyId: signer.keyId,
  signerPublicKeySha256: signer.publicKeySha256,
});

export type PackageDescription = Awaited<ReturnType<typeof describePackage>>;
