import type {
  AgentActivity,
  AgentRuntimeEventSession,
  AgentRuntimeEventSource,
  AgentRuntimeOverview,
  AgentSurface,
} from '../../../../shared/agentRuntime.ts';
import { agentSurfaces } from '../../../../shared/agentRuntime.ts';
import type { AgentNoticeStatus } from '../../../../shared/i18n/pet.ts';
import { type AgentRuntimeId, agentRuntimeIds } from '../../../../shared/values.ts';

/** Compares two overviews of the agents, and makes notices for the user of what has changed. */

/** The agent itself, or one of its sessions. */
export interface AgentNoticeSource {
  runtime: AgentRuntimeId;
  source: AgentRuntimeEventSource | null;
  session: AgentRuntimeEventSession | null;
}

export interface AgentNoticeEvent extends AgentNoticeSource {
  activity: AgentNoticeStatus;
  eventKey: string;
}

export interface AgentRuntimeNotice {
  id: string;
  sources: AgentNoticeSource[];
  activity: AgentNoticeStatus;
  businessExpiresAt: number;
}

const agentNoticeLifetimeMs = 60_000;

/** The most urgent first. */
const noticeActivities: readonly AgentNoticeStatus[] = ['needs_input', 'blocked', 'ready'];

const isNoticeActivity = (activity: AgentActivity): activity is AgentNoticeStatus =>
  noticeActivities.some((known) => known === activity);

/** What has changed since the last overview. The first one says nothing new. */
export function diffAgentRuntimeOverview(
  before: AgentRuntimeOverview | null,
  now: AgentRuntimeOverview,
): AgentNoticeEvent[] {
  if (!before) return [];
  const events: AgentNoticeEvent[] = [];
  const add = (
    activity: AgentActivity,
    eventKey: string,
    from: Partial<AgentNoticeSource> & { runtime: AgentRuntimeId },
  ) => {
    if (isNoticeActivity(activity)) events.push({ source: null, session: null, ...from, activity, eventKey });
  };

  const { activitySignal: signal, previewSignal: preview } = now;
  const isNew = signal !== null && signal.eventId !== before.activitySignal?.eventId;
  if (isNew) {
    const { source, session, activity, eventId } = signal;
    add(activity, `runtime-event:${eventId}`, { runtime: source.runtime, source, session });
  }
  for (const runtime of agentRuntimeIds) {
    // The signal says the same, and also names the session.
    if (isNew && signal.source.runtime === runtime) continue;
    const { enabled, connection, activity, lastEventAt } = now.runtimes[runtime];
    if (!enabled || connection !== 'connected' || activity === before.runtimes[runtime]?.activity) continue;
    add(activity, `${runtime}:${activity}:${lastEventAt ?? 'transition'}`, { runtime });
  }
  if (preview?.activity === 'ready' && preview.eventId !== before.previewSignal?.eventId) {
    add('ready', `preview:${preview.eventId}`, { runtime: preview.runtime });
  }
  return events;
}

/** The activity of each source where it has changed since the last overview, by the source's identity. */
export function activityChanges(
  before: AgentRuntimeOverview | null,
  now: AgentRuntimeOverview,
): ReadonlyMap<string, AgentActivity> {
  const changes = new Map<string, AgentActivity>();
  if (!before) return changes;
  const { activitySignal: signal } = now;
  if (signal && signal.eventId !== before.activitySignal?.eventId) {
    changes.set(noticeSourceIdentity({ ...signal, runtime: signal.source.runtime }), signal.activity);
  }
  for (const runtime of agentRuntimeIds) {
    const { activity } = now.runtimes[runtime];
    if (activity === before.runtimes[runtime]?.activity) continue;
    changes.set(noticeSourceIdentity({ runtime, source: null, session: null }), activity);
  }
  return changes;
}

/** One notice for each kind of news, the most urgent first. */
export function groupAgentRuntimeNotices(events: readonly AgentNoticeEvent[], now: number): AgentRuntimeNotice[] {
  // Of several reports about the same source the last counts, in the place of the first.
  const latest = new Map(events.map((event) => [noticeSourceIdentity(event), event]));
  return noticeActivities.flatMap((activity) => {
    const all = [...latest.values()].filter((event) => event.activity === activity);
    // The agent's own change may arrive just before the session's that caused it: one of the two is enough.
    const isToldBySession = ({ runtime, source }: AgentNoticeEvent) =>
      !source && all.some((event) => event.source?.runtime === runtime);
    const group = all.filter((event) => !isToldBySession(event)).sort(bySurface);
    if (!group.length) return [];
    return {
      id: group.map(({ eventKey }) => eventKey).join('+'),
      sources: group.map(({ runtime, source, session }) => ({ runtime, source, session })),
      activity,
      businessExpiresAt: now + agentNoticeLifetimeMs,
    };
  });
}

export function noticeSourceIdentity({ runtime, source, session }: AgentNoticeSource): string {
  if (!source) return `runtime:${runtime}`;
  return session ? `${runtime}:${source.instanceId}:${session.sessionId}` : `${runtime}:${source.instanceId}`;
}

/** Agents without a known surface come after those with one. */
const rankOf = ({ runtime, source }: AgentNoticeSource) =>
  source ? agentSurfaces.indexOf(source.surface) : agentRuntimeIds.indexOf(runtime) * 10 + 9;

const bySurface = (one: AgentNoticeSource, other: AgentNoticeSource) => rankOf(one) - rankOf(other);

export const defaultAgentSurface: Readonly<Record<AgentRuntimeId, AgentSurface>> = {
  codex: 'codex_unknown',
  dsh: 'dsh_unknown',
  qwenwork: 'qwenwork_desktop',
  workbuddy: 'workbuddy_desktop',
};
