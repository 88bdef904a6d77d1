import { PluginError } from './pluginError.ts';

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
