import { CodedError } from '../../base/codedError.ts';

/** One that tells which plugin it is about, if it is about one. */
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

/** A plugin asked for something that it does not get. */
export class PluginCapabilityError extends PluginError<PluginCapabilityCode> {
  override readonly name = 'PluginCapabilityError';
}
