/*
 * Turns the UI file of an installed plugin into a frozen list of contributions, and later checks
 * pressed buttons against such a list. Loading goes from the entry path through file reading,
 * canonical JSON and the schema to the slots that the manifest names. One invalid part refuses the
 * whole file, so callers never get a partial list.
 */
import { join } from 'node:path';
import { z } from 'zod';
import { deepFreeze } from '../../../shared/json.ts';
import { trimmed } from '../../../shared/schemas.ts';
import { parseCanonicalJson } from '../../base/canonicalJson.ts';
import { CodedError } from '../../base/codedError.ts';
import { readRealFile } from '../../base/realFile.ts';
import { type InstalledPluginVersion, uiEntry } from './installedPlugin.ts';
import type { PluginManifest } from './manifest.ts';

/** What a packed plugin may add to the windows: texts and buttons, never code. */

const maxBytes = 128 * 1024;

const name = z
  .string()
  .max(64)
  .regex(/^[a-z][a-z0-9-]*$/);
const text = z.strictObject({ zh: trimmed(1, 120), en: trimmed(1, 120) });
/**
 * A set drops duplicates, so two actions called "water" leave size 1 against length 2 and fail.
 * Actions are compared within one contribution only; two contributions may use the same action id.
 */
const haveUniqueIds = (items: readonly { id: string }[]) => new Set(items.map(({ id }) => id)).size === items.length;

/**
 * Strict objects refuse unknown keys, so a new field has to be added here before any plugin file
 * may carry it.
 */
const declarationSchema = z.strictObject({
  schemaVersion: z.literal(1),
  contributions: z
    .array(
      z.strictObject({
        id: name,
        slot: z.enum(['settings.section', 'access-center.section', 'pet.context-action']),
        title: text,
        description: text.optional(),
        icon: z.enum(['plugin', 'agent', 'folder', 'bell', 'chat', 'link', 'pet']),
        actions: z
          .array(z.strictObject({ id: name, label: text, style: z.enum(['primary', 'secondary', 'danger']) }))
          .max(8)
          .refine(haveUniqueIds, 'action ID不能重复'),
      }),
    )
    .max(16)
    .refine(haveUniqueIds, 'contribution ID不能重复'),
});
type PluginUiDeclaration = z.infer<typeof declarationSchema>;

export type PluginUiContribution = {
  pluginId: string;
  pluginVersion: string;
} & PluginUiDeclaration['contributions'][number];

type PluginUiCode = 'UI_ENTRYPOINT_MISSING' | 'UI_SLOT_NOT_DECLARED' | 'UI_FILE_INVALID' | 'UI_ACTION_NOT_DECLARED';

export class PluginUiV1Error extends CodedError<PluginUiCode> {
  override readonly name = 'PluginUiV1Error';
}

interface InstalledVersion
  extends Pick<InstalledPluginVersion, 'pluginId' | 'version' | 'packageDirectory' | 'entrypoints'> {
  readonly manifest: Pick<PluginManifest, 'contributes'>;
}

/** Reads what an installed plugin shows. Throws when any of it is invalid. */
export function loadDeclarativeUi(installed: InstalledVersion): readonly PluginUiContribution[] {
  const { pluginId, version: pluginVersion, packageDirectory, entrypoints, manifest } = installed;
  // Having no UI is no error: the plugin simply contributes nothing.
  if (entrypoints.ui === undefined) return Object.freeze([]);
  if (entrypoints.ui !== uiEntry) throw new PluginUiV1Error('UI_ENTRYPOINT_MISSING', '插件UI入口路径不受支持');
  const { contributions } = readDeclaration(join(packageDirectory, uiEntry));
  // This check stays outside readDeclaration, whose catch would turn its code into
  // UI_FILE_INVALID.
  const stray = contributions.find(({ slot }) => !manifest.contributes.includes(slot));
  if (stray) throw new PluginUiV1Error('UI_SLOT_NOT_DECLARED', `UI slot未在manifest声明：${stray.slot}`);
  return deepFreeze(contributions.map((contribution) => ({ pluginId, pluginVersion, ...contribution })));
}

/**
 * Every failure to read, parse or validate leaves with the same code, and the original error is
 * kept as its cause.
 */
function readDeclaration(path: string): PluginUiDeclaration {
  try {
    const bytes = readRealFile(path, maxBytes);
    // Covers both a missing result and an empty file.
    if (!bytes?.length) throw new Error('UI声明必须是128KiB以内的普通文件');
    return declarationSchema.parse(parseCanonicalJson(bytes.toString('utf8'), 'UI声明不是规范JSON'));
  } catch (error) {
    throw new PluginUiV1Error('UI_FILE_INVALID', '插件声明式UI文件无效', error);
  }
}

/** Throws for a button that the plugin never declared. */
export function assertUiActionDeclared(
  contributions: readonly PluginUiContribution[],
  contributionId: string,
  actionId: string,
): void {
  const contribution = contributions.find(({ id }) => id === contributionId);
  // An unknown contribution gives undefined here and throws just like an unknown action.
  if (!contribution?.actions.some(({ id }) => id === actionId)) {
    throw new PluginUiV1Error('UI_ACTION_NOT_DECLARED', 'UI action未在签名声明中注册');
  }
}
