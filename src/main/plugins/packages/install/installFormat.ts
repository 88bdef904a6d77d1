import { z } from 'zod';
import { sha256Digest } from '../../../../shared/schemas.ts';
import { CodedError } from '../../../base/codedError.ts';
import { uuidV4Pattern } from '../../base/installedPlugin.ts';
import { pluginIdSchema, pluginPlatforms, signingKeyIdSchema, versionSchema } from '../../base/manifest.ts';

/** The files in which the installer keeps its state, and its errors. */

export const installerSchemaVersion = 1;

const schemaVersion = z.literal(installerSchemaVersion);
const installId = z.string().regex(uuidV4Pattern);
const moment = z.iso.datetime({ offset: true });

/** `state.json` of a plugin: which version is in use. */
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

/** `transaction.json`, which lies beside it while a version is being installed. */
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

/** `install.json` of a version: what was verified when it was installed. */
export const installRecordSchema = z.strictObject({
  schemaVersion,
  installId,
  pluginId: pluginIdSchema,
  version: versionSchema,
  packageSha256: sha256Digest,
  signerKeyId: signingKeyIdSchema,
  signerPublicKeySha256: sha256Digest,
  installedAt: moment,
  /**
   * Later checks use these values and not those of the running application, so that its updates make no plugin invalid.
   */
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
  /** The file or folder that is wrong. */
  readonly path: string | undefined;

  constructor(code: PluginInstallCode, message: string, { cause, path }: { cause?: unknown; path?: string } = {}) {
    super(code, message, cause);
    this.path = path;
  }
}
