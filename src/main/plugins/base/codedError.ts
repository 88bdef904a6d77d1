/** Callers go by the code of such an error; its message is for the log. */
export class CodedError<Code extends string> extends Error {
  readonly code: Code;

  constructor(code: Code, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

/** One that tells which plugin it is about, if it is about one. */
export class PluginError<Code extends string> extends CodedError<Code> {
  readonly pluginId: string | null;

  constructor(code: Code, pluginId: string | null, message: string, cause?: unknown) {
    super(code, message, cause);
    this.pluginId = pluginId;
  }
}
