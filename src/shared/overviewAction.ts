/** The result of an action on plugins, agents, applications or pets in other programs. */
export type OverviewActionResult<Overview, Code extends string = string> =
  | { ok: true; overview: Overview }
  /** Also current after a failure, so the page can always use it. */
  | { ok: false; overview: Overview; errorCode: Code };
