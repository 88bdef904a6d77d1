/*
 * Reduces the host page's session list, whose shape is checked field by field, to the few values
 * the pet needs. Anything malformed is dropped or replaced by a default.
 */
import { type DshSessionSignal, isCount, sessionsAtOnce } from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { PageSessions } from './smallPet.ts';

/** The page's list of sessions as JSON: the page's hook compares selections, and equal texts render nothing. */
export function describeSessions(list: unknown): string {
  const { ids, byId, current } = asRecord(list) ?? {};
  // The limit applies before the check, so an id without a usable session still takes up one of
  // the places.
  const sessionSignals = (Array.isArray(ids) ? ids : []).slice(0, sessionsAtOnce).flatMap((id): DshSessionSignal[] => {
    const session = typeof id === 'string' ? asRecord(asRecord(byId)?.[id]) : undefined;
    if (!session) return [];
    const { running, pendingInteraction, completed, updatedAt } = session;
    return [
      {
        sessionId: id,
        running: running === true,
        pending: Boolean(pendingInteraction),
        completed: completed === true,
        updatedAt: isCount(updatedAt) ? updatedAt : 0,
      },
    ];
  });
  const sessions: PageSessions = {
    foregroundSessionId: typeof current === 'string' ? current : null,
    sessionSignals,
  };
  return JSON.stringify(sessions);
}
