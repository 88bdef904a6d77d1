import { CodedError } from '../../base/codedError.ts';

/** An error with the id of the plugin that it is about; null when it is about none. */
export class PluginError<Code extends string> extends CodedError<Code> {
  readonly pluginId: string | null;

  constructor(code: Code, pluginId: string | null, message: string, cause?: unknown) {
    super(code, message, cause);
    this.pluginId = pluginId;
  }
}

export type PluginCapabilityCode =
  | 'UNKNOWN_PLUGIN'
  | 'BROKER_REVOKED'
  | 'PERMISSION_DENIED'
  | 'INVALID_REQUEST'
  | 'TARGET_NOT_ALLOWED'
  | 'ORIGIN_NOT_ALLOWED'
  | 'DATA_TOO_LARGE'
  | 'RESOURCE_NOT_GRANTED'
  | 'ADAPTER_UNAVAILABLE';

/** A call of a plugin was refused. */
export class PluginCapabilityError extends PluginError<PluginCapabilityCode> {
  override readonly name = 'PluginCapabilityError';
}
