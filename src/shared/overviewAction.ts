/** The answer of everything that can be done in a list of plugins, agents, applications or pets. */
export type OverviewActionResult<Overview, Code extends string = string> =
  | { ok: true; overview: Overview }
  /** The overview is current here too: the window draws it whatever happened. */
  | { ok: false; overview: Overview; errorCode: Code };
