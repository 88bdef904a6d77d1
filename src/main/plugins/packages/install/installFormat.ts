import { z } from 'zod';
import { sha256Digest } from '../../../../shared/schemas.ts';
import { CodedError } from '../../../base/codedError.ts';
import { uuidV4Pattern } from '../../base/installedPlugin.ts';
import { pluginIdSchema, pluginPlatforms, signingKeyIdSchema, versionSchema } from '../../base/manifest.ts';

/** What an installation writes down about itself, and what it answers. */

export const installerSchemaVersion = 1;

const schemaVersion = z.literal(installerSchemaVersion);
const installId = z.string().regex(uuidV4Pattern);
const moment = z.iso.datetime({ offset: true });

/** Says which version counts: `state.json` of a plugin. */
export const installStateSchema = z
  .strictObject({
    schemaVersion,
    pluginId: pluginIdSchema,
    /** Counts the changes. */
    generation: z.int().min(1),
    currentInstallId: installId,
    previousInstallId: installId.nullable(),
  })
  .refine(({ currentInstallId, previousInstallId }) => currentInstallId !== previousInstallId);
export type PluginInstallState = z.infer<typeof installStateSchema>;

/** Lies beside it as `transaction.json` while a version is being put in. */
export const installTransactionSchema = z.strictObject({
  schemaVersion,
  transactionId: installId,
  pluginId: pluginIdSchema,
  stagingName: z.string().regex(/^\.staging-[0-9a-f-]{36}$/),
  targetInstallId: installId,
  oldState: installStateSchema.nullable(),
  newState: installStateSchema,
  createdAt: moment,
});
export type PluginInstallTransaction = z.infer<typeof installTransactionSchema>;

/** What a version was when it was believed: its `install.json`. */
export const installRecordSchema = z.strictObject({
  schemaVersion,
  installId,
  pluginId: pluginIdSchema,
  version: versionSchema,
  packageSha256: sha256Digest,
  signerKeyId: signingKeyIdSchema,
  signerPublicKeySha256: sha256Digest,
  installedAt: moment,
  /** It is held against this application for good, so that an update of the application takes no plugin away. */
  installedFor: z.strictObject({ appVersion: versionSchema, platform: z.enum(pluginPlatforms) }),
});
export type PluginInstallRecord = z.infer<typeof installRecordSchema>;

export const installLockOwnerSchema = z.strictObject({ schemaVersion, pid: z.int().min(1), startedAt: moment });

export type PluginInstallCode =
  | 'INVALID_INSTALL_ROOT'
  | 'INVALID_PLUGIN_ID'
  | 'INSTALL_BUSY'
  | 'PACKAGE_REJECTED'
  | 'INSTALLED_STATE_INVALID'
  | 'DOWNGRADE_BLOCKED'
  | 'VERSION_CONFLICT'
  | 'INSTALL_FAILED'
  | 'RECOVERY_FAILED';

export class PluginInstallV1Error extends CodedError<PluginInstallCode> {
  override readonly name = 'PluginInstallV1Error';
  /** Where it is. */
  readonly path: string | undefined;

  constructor(code: PluginInstallCode, message: string, { cause, path }: { cause?: unknown; path?: string } = {}) {
    super(code, message, cause);
    this.path = path;
  }
}
