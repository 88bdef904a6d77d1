/*
 * Validates a plugin's manifest in two stages and derives its type from the same schema. The
 * schema of the fields goes field by field and refuses unknown keys; `contradictions` compares
 * fields with each other, and `pluginManifestSchema` turns what it yields into issues at the right
 * paths. `parsePluginManifest` returns the checked manifest, with names trimmed, or throws. The
 * smaller schemas for ids, versions and signing keys are exported for use on their own.
 */
import { z } from 'zod';
import {
  pluginCategories,
  pluginContributions,
  pluginKinds,
  pluginPermissions,
  pluginPrivacyLevels,
  pluginUpdatePolicies,
} from '../../../shared/plugins.ts';
import { trimmed } from '../../../shared/schemas.ts';
import { dottedNamePattern } from './dottedName.ts';
import { compareSemver, maxSemverLength, semverPattern } from './semver.ts';

/** The manifest, in which a plugin declares what it is, needs and may do. */

export const pluginApiVersion = 1;

export const pluginPlatforms = ['darwin', 'win32', 'linux'] as const;
export type PluginPlatform = (typeof pluginPlatforms)[number];

/** Names of capabilities have the same form. */
export const pluginIdSchema = z.string().min(3).max(96).regex(dottedNamePattern);

/** Stops the checks of an invalid version, since those after it compare versions. */
export const versionSchema = z.string().max(maxSemverLength).regex(semverPattern, { abort: true });

export const signingKeyIdSchema = z.string().regex(/^[A-Za-z0-9._-]{1,64}$/);

/**
 * An empty list is valid. Repeated names get through here and are caught by `contradictions`.
 */
const names = z.array(pluginIdSchema).max(64).readonly();

/**
 * Either end may be left out. The upper end does not belong to the range, so 1.0.0 to 1.0.0 would
 * be empty and is refused.
 */
const appVersionRange = z
  .strictObject({ minInclusive: versionSchema.optional(), maxExclusive: versionSchema.optional() })
  .refine(
    ({ minInclusive, maxExclusive }) =>
      minInclusive === undefined || maxExclusive === undefined || compareSemver(minInclusive, maxExclusive) < 0,
    'minInclusive 必须小于 maxExclusive',
  );

/**
 * Lists of fixed values may be as long as the set of values, so a valid list without repeats fits.
 */
const manifestFields = z.strictObject({
  apiVersion: z.literal(pluginApiVersion),
  id: pluginIdSchema,
  displayName: z.strictObject({ zh: trimmed(1, 80), en: trimmed(1, 80) }),
  version: versionSchema,
  kind: z.enum(pluginKinds),
  category: z.enum(pluginCategories),
  bundled: z.boolean(),
  required: z.boolean(),
  disableable: z.boolean(),
  updatePolicy: z.enum(pluginUpdatePolicies),
  platforms: z.array(z.enum(pluginPlatforms)).min(1).max(pluginPlatforms.length).readonly(),
  appVersion: appVersionRange,
  dependencies: z.strictObject({ required: names, optional: names }),
  capabilities: z.strictObject({ provides: names, requires: names, optional: names }),
  permissions: z.array(z.enum(pluginPermissions)).max(pluginPermissions.length).readonly(),
  contributes: z.array(z.enum(pluginContributions)).max(pluginContributions.length).readonly(),
  privacyLevel: z.enum(pluginPrivacyLevels),
  /** Version of the data that the plugin stores. */
  dataSchemaVersion: z.int().min(0).max(10_000),
});

export type PluginManifest = z.infer<typeof manifestFields>;

/** Rules that concern several fields. Yields the field and the message for each one that is broken. */
function* contradictions(manifest: PluginManifest): Generator<[path: string, message: string]> {
  const { id, kind, dependencies, capabilities, bundled, required, disableable } = manifest;
  // Keys are paths with dots, split again when the issue is added, so `dependencies.required`
  // points to the inner list.
  const lists: Record<string, readonly string[]> = {
    platforms: manifest.platforms,
    'dependencies.required': dependencies.required,
    'dependencies.optional': dependencies.optional,
    'capabilities.provides': capabilities.provides,
    'capabilities.requires': capabilities.requires,
    'capabilities.optional': capabilities.optional,
    permissions: manifest.permissions,
    contributes: manifest.contributes,
  };
  for (const [path, list] of Object.entries(lists)) {
    // For `['darwin', 'darwin']` the set has size 1 and the list length 2.
    if (new Set(list).size < list.length) yield [path, '不允许重复值'];
  }
  const overlap = (some: readonly string[], others: readonly string[]) => some.some((one) => others.includes(one));
  if (overlap([id], [...dependencies.required, ...dependencies.optional])) yield ['dependencies', '插件不能依赖自身'];
  if (overlap(dependencies.required, dependencies.optional)) {
    yield ['dependencies', 'required 与 optional 依赖不能重叠'];
  }
  if (overlap(capabilities.requires, capabilities.optional)) {
    yield ['capabilities', 'required 与 optional capability 不能重叠'];
  }
  // Optional uses count as well as required ones: a plugin that provides `a.b` may not name it in
  // either list.
  if (overlap(capabilities.provides, [...capabilities.requires, ...capabilities.optional])) {
    yield ['capabilities', '插件不能把自身提供的 capability 同时声明为依赖'];
  }
  if (required && disableable) yield ['disableable', '必装插件不可禁用'];
  // The rules below bind only this kind. One that is both required and disableable breaks the rule
  // above and the next one, and yields both.
  if (kind !== 'system-required') return;
  if (!bundled || !required || disableable) {
    yield ['kind', 'system-required 必须 bundled + required + non-disableable'];
  }
  if (manifest.updatePolicy !== 'app-locked') yield ['updatePolicy', 'system-required 必须随应用锁定更新'];
}

export const pluginManifestSchema = manifestFields.superRefine((manifest, context) => {
  // Runs the generator to its end, so one parse reports all the broken rules instead of the first.
  for (const [path, message] of contradictions(manifest)) {
    context.addIssue({ code: 'custom', path: path.split('.'), message });
  }
});

export function parsePluginManifest(value: unknown): PluginManifest {
  return pluginManifestSchema.parse(value);
}
