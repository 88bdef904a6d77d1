import { isAbsolute, join } from 'node:path';
import { isCharacterImagePlugin } from '../../../shared/characterResources/assets.ts';
import { CodedError } from '../../base/codedError.ts';
import { statusOf } from '../../base/realFile.ts';
import { computeManifestSecurityProfile, requireDistributionEntry } from '../base/distribution.ts';
import type { InstalledPluginSnapshot } from '../base/installedPlugin.ts';
import { pluginPackageLimits } from './packageFormat.ts';
import {
  applicationResourcePath,
  applicationResourceSpecs,
  featureResourceFiles,
  featureResourcePath,
  isReviewedFeaturePlugin,
} from './resources.ts';
import { readExactTree, type TreeFlaw } from './resourceTree.ts';

/**
 * Verifies the files that an installed plugin brings for the application, each time they are needed. The signature says
 * who made the package; this says that it is the reviewed plugin, with all the expected files and no others.
 */

type ResourceCode =
  'INVALID_PLUGIN_IDENTITY' | 'INVALID_RESOURCE_ROOT' | 'INVALID_RESOURCE_LAYOUT' | 'INVALID_RESOURCE_MANIFEST';

class ApplicationResourceDistributionErrorV1 extends CodedError<ResourceCode> {
  override readonly name = 'ApplicationResourceDistributionErrorV1';
}

class FeatureResourceDistributionErrorV1 extends CodedError<ResourceCode> {
  override readonly name = 'FeatureResourceDistributionErrorV1';
}

interface Kind {
  readonly Refusal: new (code: ResourceCode, message: string, cause?: unknown) => Error;
  readonly relativePackage: string;
  readonly flaws: Readonly<Record<TreeFlaw, string>>;
}

const applicationKind: Kind = {
  Refusal: ApplicationResourceDistributionErrorV1,
  relativePackage: '应用联动插件包目录必须是绝对路径',
  flaws: {
    'no folder': '应用联动资源目录无效：',
    'a link': '应用联动资源目录无效：',
    closed: '应用联动资源目录无法读取：',
    'other content': '应用联动资源目录包含遗漏或额外内容：',
    'no such file': '应用联动资源文件无效：',
  },
};

const featureKind: Kind = {
  Refusal: FeatureResourceDistributionErrorV1,
  relativePackage: '功能插件包目录必须是绝对路径',
  flaws: {
    'no folder': '功能资源路径无法访问：',
    'a link': '功能资源目录不是安全目录：',
    closed: '功能资源路径无法访问：',
    'other content': '功能资源目录包含遗漏或额外内容：',
    'no such file': '功能资源不是受限大小的普通文件：',
  },
};

export interface VerifiedPluginResources {
  readonly source: 'verified-plugin';
  readonly pluginId: string;
  readonly installId: string;
  readonly pluginVersion: string;
  /** Null for a plugin that brings nothing but its code. */
  readonly rootDirectory: string | null;
  readonly resourceFiles: readonly string[];
  readonly resourceBytes: number;
}

export type ApplicationResources =
  | (VerifiedPluginResources & { readonly adapterResourcePath: string })
  | { readonly source: 'bundled'; readonly adapterResourcePath: string }
  | { readonly source: 'missing'; readonly adapterResourcePath: null };

type Contents = ReadonlyMap<string, Buffer>;

/**
 * Finds the package for an application in its plugin or, if that is not installed and `allowBundledFallback`, in our
 * own resources. Throws for a plugin that fails the check.
 */
export async function resolveApplicationResources(given: {
  pluginId: string;
  bundledAdapterResourcePath: string;
  allowBundledFallback: boolean;
  readInstalledPlugin(): Promise<InstalledPluginSnapshot | null>;
  /** Throws unless the files are those that we made for the application. */
  assertIdentity(files: Contents): void;
}): Promise<ApplicationResources> {
  const { bundledAdapterResourcePath, allowBundledFallback } = given;
  if (!isAbsolute(bundledAdapterResourcePath)) {
    throw new ApplicationResourceDistributionErrorV1('INVALID_RESOURCE_ROOT', '应用联动回退资源路径必须是绝对路径');
  }
  const installed = await given.readInstalledPlugin();
  if (installed) return resolveVerifiedApplicationResources(given.pluginId, installed, given.assertIdentity);
  return allowBundledFallback
    ? { source: 'bundled', adapterResourcePath: bundledAdapterResourcePath }
    : { source: 'missing', adapterResourcePath: null };
}

async function resolveVerifiedApplicationResources(
  pluginId: string,
  installed: InstalledPluginSnapshot,
  assertIdentity: (files: Contents) => void,
): Promise<ApplicationResources> {
  const spec = applicationResourceSpecs.find((spec) => spec.pluginId === pluginId);
  if (!spec) {
    throw new ApplicationResourceDistributionErrorV1('INVALID_PLUGIN_IDENTITY', '不是经过审核的一方应用联动插件');
  }
  const path = applicationResourcePath(pluginId);
  const { rootDirectory, contents, resources } = await readResources(applicationKind, installed, { ...spec, path });
  try {
    assertIdentity(contents);
  } catch (error) {
    const { message, cause } = error as Error;
    throw new ApplicationResourceDistributionErrorV1('INVALID_RESOURCE_MANIFEST', message, cause);
  }
  return { ...resources, adapterResourcePath: join(rootDirectory, spec.adapterResource) };
}

const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

export async function resolveVerifiedFeatureResources(
  pluginId: string,
  installed: InstalledPluginSnapshot,
  /** Throws for a folder whose texts are not valid. */
  assertContent: (folder: string) => void,
): Promise<VerifiedPluginResources> {
  const refuse = (code: ResourceCode, message: string, cause?: unknown) => {
    throw new FeatureResourceDistributionErrorV1(code, message, cause);
  };
  if (!isReviewedFeaturePlugin(pluginId)) refuse('INVALID_PLUGIN_IDENTITY', '不是经过审核的一方功能或 Agent 插件');
  const path = featureResourcePath(pluginId);
  const files = featureResourceFiles(pluginId);
  if (files.length === 0) {
    const resources = describe(featureKind, pluginId, installed);
    if (statusOf(join(installed.current.packageDirectory, path))) {
      refuse('INVALID_RESOURCE_LAYOUT', `${pluginId} 不允许声明额外功能资源`);
    }
    return resources;
  }
  const wanted = { pluginId, path, files, maxFileBytes: pluginPackageLimits.maxFileBytes };
  const { rootDirectory, contents, resources } = await readResources(featureKind, installed, wanted);
  if (isCharacterImagePlugin(pluginId)) {
    const other = files.find((file) => !contents.get(file)?.subarray(0, pngSignature.length).equals(pngSignature));
    if (other) refuse('INVALID_RESOURCE_MANIFEST', `角色素材不是有效 PNG：${other}`);
    return resources;
  }
  try {
    assertContent(join(rootDirectory, 'content'));
  } catch (error) {
    refuse('INVALID_RESOURCE_MANIFEST', '主动陪伴内容包或来源记录校验失败', error);
  }
  return resources;
}

async function readResources(
  kind: Kind,
  installed: InstalledPluginSnapshot,
  wanted: { pluginId: string; path: string; files: readonly string[]; maxFileBytes: number },
): Promise<{ rootDirectory: string; contents: Contents; resources: VerifiedPluginResources }> {
  const resources = describe(kind, wanted.pluginId, installed);
  const rootDirectory = join(installed.current.packageDirectory, wanted.path);
  const contents = await readExactTree(
    rootDirectory,
    wanted,
    (flaw, path, cause) => new kind.Refusal('INVALID_RESOURCE_LAYOUT', `${kind.flaws[flaw]}${path}`, cause),
  );
  const resourceBytes = [...contents.values()].reduce((sum, { length }) => sum + length, 0);
  return {
    rootDirectory,
    contents,
    resources: { ...resources, rootDirectory, resourceFiles: wanted.files, resourceBytes },
  };
}

/** Throws unless the installed plugin is the reviewed one. */
function describe(
  { Refusal, relativePackage }: Kind,
  pluginId: string,
  installed: InstalledPluginSnapshot,
): VerifiedPluginResources {
  const { current } = installed;
  const reviewed = requireDistributionEntry(pluginId).targetManifestSecurityProfileSha256;
  const isReviewed =
    [installed.pluginId, current.pluginId].every((id) => id === pluginId) &&
    computeManifestSecurityProfile(current.manifest) === reviewed;
  if (!isReviewed) throw new Refusal('INVALID_PLUGIN_IDENTITY', `${pluginId} 已安装插件身份或权限画像不匹配`);
  if (!isAbsolute(current.packageDirectory)) throw new Refusal('INVALID_RESOURCE_ROOT', relativePackage);
  const { installId, version: pluginVersion } = current;
  return {
    ...{ source: 'verified-plugin', pluginId, installId, pluginVersion },
    ...{ rootDirectory: null, resourceFiles: [], resourceBytes: 0 },
  };
}
