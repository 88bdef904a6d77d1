/** The diagnostic log as services write it. What may hold a secret or the user's words is masked on the way. */
export interface Log {
  /** `event` is an area and an event: "app.start". */
  logInfo(event: string, details?: Record<string, unknown>): void;
  logError(event: string, error: unknown, details?: Record<string, unknown>): void;
}
