import { CodedError } from '../../base/codedError.ts';

/** One that tells which plugin it is about, if it is about one. */
export class PluginError<Code extends string> extends CodedError<Code> {
  readonly pluginId: string | null;

  constructor(code: Code, pluginId: string | null, message: string, cause?: unknown) {
    super(code, message, cause);
    this.pluginId = pluginId;
  }
}
